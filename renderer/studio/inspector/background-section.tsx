import { Wallpaper } from "lucide-react";
import {
  BACKGROUND_PROP,
  readBackground,
  resolveBackground,
  type BackgroundEffect,
} from "../../../src/shared/background.ts";
import { fileName } from "../../../src/shared/workspace/files.ts";
import { api } from "../../api.ts";
import {
  BackgroundStatusLine,
  BlurSlider,
  ModeField,
  Thumbnail,
  useBackgroundStatus,
} from "../../media/background/index.ts";
import { Button, InspectorRow, InspectorSection, SectionNote } from "../../shell/kit/index.ts";
import type { InspectorProps } from "../inputs.ts";
import { backgroundFromElsewhere, type Props } from "./clip-effects.ts";
import { useRestingEdit } from "./resting-edit.ts";

export interface BackgroundSectionProps extends Pick<
  InspectorProps,
  "ancestors" | "footage" | "fileBackgrounds" | "onSettle"
> {
  /** The clip's own. */
  props: Props;
  /** Changes what the clip stores, from what that is by then. */
  onChange: (change: (stored: unknown) => BackgroundEffect | null) => void;
  /** Opens the background editor on the effect that is in force. Called only with footage. */
  onEdit: (effect: BackgroundEffect | null) => void;
}

/**
 * What happens behind the person in the clip's footage. Without an effect of its own a clip shows that of a scene
 * around it, else the footage file's.
 */
export function BackgroundSection(section: BackgroundSectionProps) {
  const { props, ancestors, footage, fileBackgrounds, onSettle, onChange, onEdit } = section;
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
  const effective = own ?? elsewhere?.effect ?? null;
  const effect = { mode: "original", ...effective, ...edit.changes } as BackgroundEffect;
  const mode = effect.enabled === false ? "original" : effect.mode;
  const [src] = footage;
  const openEditor = () => {
    edit.settle();
    if (src) onEdit(effective && effect);
  };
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
        <ModeField value={mode} onChange={(chosen) => edit.changeNow({ mode: chosen, enabled: true })} />
        {mode === "blur" && (
          <InspectorRow label="Amount">
            <BlurSlider value={effect.blur} onChange={(blur) => edit.change({ blur })} />
          </InspectorRow>
        )}
        {(mode === "enhance" || mode === "replace") && (
          <InspectorRow label="Picture">
            <Button
              variant="ghost"
              className="min-w-0 flex-1 justify-start gap-2! px-0.5! text-xs! font-normal!"
              onClick={openEditor}
            >
              <Thumbnail path={effect.image} className="w-11" />
              <span className="truncate">
                {effect.image ? fileName(effect.image) : "Choose or make one…"}
              </span>
            </Button>
          </InspectorRow>
        )}
        {src && (
          <Button size="sm" icon={<Wallpaper />} onClick={openEditor}>
            Edit background…
          </Button>
        )}
        {src && resolveBackground(effect) && (
          <Processing
            src={src}
            effect={effective}
            onRetry={() => void api.background.process(src, effect).catch(() => {})}
          />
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

/** A component of its own, so that progress redraws nothing else. */
function Processing({
  src,
  effect,
  onRetry,
}: {
  src: string;
  effect: BackgroundEffect | null;
  onRetry: () => void;
}) {
  const status = useBackgroundStatus(src, effect);
  return (
    <BackgroundStatusLine
      compact
      status={status}
      idleText="Processes when the preview plays this clip."
      onRetry={onRetry}
    />
  );
}
