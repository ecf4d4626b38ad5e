import type { Clip } from "../../../src/shared/schema/browser.ts";
import {
  formatDurationSeconds,
  formatTimecode,
  parseDurationInput,
  secondsToFrames,
} from "../../../src/shared/base/times.ts";
import {
  InspectorRow,
  InspectorSection,
  NumberField,
  ReadOnlyField,
  TextField,
} from "../../shell/kit/index.ts";
import type { InspectorProps } from "../inputs.ts";

export interface BasicSectionProps extends Pick<
  InspectorProps,
  "startFrame" | "fps" | "componentPath" | "onRename" | "onDuration"
> {
  clip: Clip;
}

export function BasicSection({
  clip,
  startFrame,
  fps,
  componentPath,
  onRename,
  onDuration,
}: BasicSectionProps) {
  return (
    <InspectorSection id="basic" title="Basic">
      <InspectorRow label="Title">
        <TextField
          label="Title"
          value={clip.title}
          onChange={(text) => {
            const title = text.trim();
            if (title !== "" && title !== clip.title) onRename(clip.id, title);
          }}
        />
      </InspectorRow>
      <InspectorRow
        label="Duration"
        hint="Seconds, or m:ss. Drag across the field to scrub; Shift for fine steps."
      >
        <NumberField
          label="Duration"
          unit="s"
          stepper
          step={0.1}
          min={1 / fps}
          value={clip.durationInFrames / fps}
          format={(seconds) => formatDurationSeconds({ frames: secondsToFrames({ seconds, fps }), fps })}
          parse={(text) => {
            const parsed = parseDurationInput({ text, fps });
            return parsed.ok ? parsed.frames / fps : undefined;
          }}
          onChange={(seconds) => {
            const frames = secondsToFrames({ seconds, fps });
            if (frames !== clip.durationInFrames) onDuration(clip.id, frames);
          }}
        />
      </InspectorRow>
      <InspectorRow label="Starts at">
        <ReadOnlyField value={formatTimecode({ frame: startFrame, fps })} />
      </InspectorRow>
      {componentPath !== null && (
        <InspectorRow label="Component">
          <ReadOnlyField value={componentPath} path copy />
        </InspectorRow>
      )}
    </InspectorSection>
  );
}
