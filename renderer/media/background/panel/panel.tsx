import { useCallback, useEffect, useState } from "react";
import { BACKGROUND_MODES, type BackgroundMode } from "../../../../src/shared/background.ts";
import type { MattingModelInfo } from "../../../../src/shared/media/background-jobs.ts";
import { api } from "../../../api.ts";
import { InspectorRow, InspectorSection } from "../../../shell/kit/index.ts";
import { AdvancedSection } from "./advanced-section.tsx";
import { BlurSlider, ModeField } from "./fields.tsx";
import { GenerateSection, type BackgroundCandidate } from "./generate-section.tsx";
import { Hint, type PanelProps } from "./parts.tsx";
import { PictureRow } from "./picture-row.tsx";

/** The editor's settings column. It lives as long as the editor is open, and so do the pictures it has made. */
export function BackgroundPanel(panel: PanelProps) {
  const { effect, onChange } = panel;
  const { mode } = effect;
  const kind = mode === "enhance" || mode === "replace" ? mode : null;
  const chooseMode = useCallback(
    (mode: BackgroundMode) => onChange((draft) => ({ ...draft, mode, enabled: true })),
    [onChange],
  );

  const [models, setModels] = useState<MattingModelInfo[]>([]);
  useEffect(() => void api.background.models().then(setModels, () => {}), []);

  const [candidates, setCandidates] = useState<BackgroundCandidate[]>([]);
  const addCandidate = (added: BackgroundCandidate) =>
    setCandidates((all) => [...all.filter(({ image }) => image !== added.image), added]);

  return (
    <>
      <InspectorSection id="background-mode" title="Background">
        <div className="flex flex-col gap-2">
          <ModeField size="md" value={mode} onChange={chooseMode} />
          <Hint>{BACKGROUND_MODES.find(({ id }) => id === mode)!.hint}</Hint>
          {mode === "blur" && (
            <InspectorRow
              label="Amount"
              hint="How far out of focus the room is. Subtle looks most like a real camera."
            >
              <BlurSlider
                value={effect.blur}
                onChange={(blur) => onChange((draft) => ({ ...draft, blur }), { coalesce: true })}
              />
            </InspectorRow>
          )}
          {kind && <PictureRow effect={effect} onChange={onChange} />}
        </div>
      </InspectorSection>
      {kind && (
        <GenerateSection
          key={kind}
          {...panel}
          kind={kind}
          candidates={candidates.filter((candidate) => candidate.kind === kind)}
          onCandidate={addCandidate}
        />
      )}
      {mode !== "original" && <AdvancedSection {...panel} models={models} />}
    </>
  );
}
