import { useEffect, useState } from "react";
import {
  BACKGROUND_DEFAULTS,
  BACKGROUND_MODES,
  BACKGROUND_PROP,
  readBackground,
  type BackgroundEffect,
} from "../../../src/shared/background.ts";
import { api } from "../../api.ts";
import {
  Button,
  InspectorRow,
  InspectorSection,
  SectionNote,
  SegmentedField,
  SliderField,
} from "../../shell/kit/index.ts";
import type { InspectorProps } from "../inputs.ts";
import { backgroundFromElsewhere, type Props } from "./clip-effects.ts";
import { useRestingEdit } from "./resting-edit.ts";

/** Whether footage backgrounds can be processed at all. */
export function useBackgroundsAnswer(): boolean {
  const [answers, setAnswers] = useState(false);
  useEffect(() => {
    api.background.statuses().then(
      () => setAnswers(true),
      () => setAnswers(false),
    );
  }, []);
  return answers;
}

export interface BackgroundSectionProps extends Pick<
  InspectorProps,
  "ancestors" | "footage" | "fileBackgrounds" | "onSettle"
> {
  /** The clip's own. */
  props: Props;
  /** Changes what the clip stores, from what that is by then. */
  onChange: (change: (stored: unknown) => BackgroundEffect | null) => void;
}

/**
 * What happens behind the person in the clip's footage. Without an effect of its own a clip shows that of a scene
 * around it, else the footage file's.
 */
export function BackgroundSection(section: BackgroundSectionProps) {
  const { props, ancestors, footage, fileBackgrounds, onSettle, onChange } = section;
  const own = readBackground(props[BACKGROUND_PROP]);
  const elsewhere = backgroundFromElsewhere(ancestors, footage, fileBackgrounds);

  const edit = useRestingEdit<BackgroundEffect>(
    (changes) =>
      onChange((stored) => ({
        ...(readBackground(stored) ?? elsewhere?.effect ?? { mode: "original" }),
        ...changes,
      })),
    onSettle,
  );
  const effect = { mode: "original", ...(own ?? elsewhere?.effect), ...edit.changes } as BackgroundEffect;
  const mode = effect.enabled === false ? "original" : effect.mode;
  return (
    <InspectorSection
      id="background"
      title="Background"
      hint="Blur or replace what's behind you. You always stay exactly as filmed; only the background changes. Processing runs on this computer, and export renders the same result."
      actions={
        own && (
          <Button
            variant="ghost"
            size="sm"
            tooltip={elsewhere ? `Go back to the background from ${elsewhere.source}` : "Show the original"}
            onClick={() => {
              edit.settle();
              onChange(() => null);
            }}
          >
            {elsewhere ? "Inherit" : "Reset"}
          </Button>
        )
      }
    >
      <div className="flex flex-col gap-2">
        <SegmentedField
          label="Background"
          value={mode}
          options={BACKGROUND_MODES.map(({ id, label, hint }) => ({ value: id, label, title: hint }))}
          onChange={(chosen) => edit.changeNow({ mode: chosen, enabled: true })}
        />
        {mode === "blur" && (
          <InspectorRow label="Amount">
            <SliderField
              label="Blur amount"
              min={0}
              max={100}
              step={1}
              value={effect.blur ?? BACKGROUND_DEFAULTS.blur}
              format={(value) => `${Math.round(value)}%`}
              onChange={(blur) => edit.change({ blur })}
            />
          </InspectorRow>
        )}
      </div>
      {!own && elsewhere && (
        <SectionNote>
          Using the background from {elsewhere.source}. Change it here to give this clip its own.
        </SectionNote>
      )}
      {footage.length > 1 && <SectionNote>Applies to all {footage.length} videos in this clip.</SectionNote>}
    </InspectorSection>
  );
}
