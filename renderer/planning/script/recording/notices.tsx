/*
 * Two banners on the state of the script's narration: one names the recording that the script was
 * transcribed from, the other tells what a manual speaker has to do next. Both work out their text
 * at each render and draw nothing when there is nothing to tell. Acting on it is left to the
 * callbacks behind their buttons.
 */
import { Captions, Mic, SlidersHorizontal } from "lucide-react";
import { relativeTime } from "../../../../src/shared/base/times.ts";
import type { NarrationStep } from "../../../../src/shared/narration/session.ts";
import type { Script } from "../../../../src/shared/workspace/script.ts";
import { Banner, Button } from "../../../shell/kit/index.ts";
import { useWorkspace } from "../../../shell/workspace/index.ts";

/** Says which recording the script was transcribed from. */
export function RecordingBanner({
  script: { recording, sections },
  onReplace,
}: {
  script: Script;
  onReplace: () => void;
}) {
  if (!recording) return null;
  // A section given to another speaker has lost its recording and no longer counts. With 3 of 5
  // left, the banner says "3 of 5 sections locked to your recording".
  const locked = sections.filter((section) => section.recording).length;
  // Falsy entries are dropped before joining, so a missing time leaves no stray dot.
  const facts = [
    relativeTime(recording.transcribedAt),
    `${locked === sections.length ? "every section" : `${locked} of ${sections.length} sections`} locked to your recording`,
  ];
  return (
    <Banner
      icon={<Captions />}
      actions={
        <Button size="sm" onClick={onReplace}>
          Replace recording
        </Button>
      }
    >
      <span className="font-medium">Transcribed from {recording.path.split("/").at(-1)}</span>
      <span className="text-muted"> · {facts.filter(Boolean).join(" · ")}</span>
    </Banner>
  );
}

/**
 * Any state but done counts, so a take that awaits review or hasn't been kept is still to be
 * recorded.
 */
export const stepsToRecord = (steps: readonly NarrationStep[]) =>
  steps.filter(({ state }) => state !== "done").length;

/** Says what is left to do in the narration window. */
export function NarrationNotice({ steps, onOpen }: { steps: readonly NarrationStep[]; onOpen: () => void }) {
  // Undefined without a workflow or a script stage too; the advice then mentions the approval as
  // still to come.
  const approved = useWorkspace().workflow?.stages.find(({ id }) => id === "script")?.approvedAt;
  const left = stepsToRecord(steps);
  // every() is true for an empty list, so the notice also stays away when there are no steps, as
  // before they have loaded.
  if (left === 0 && steps.every(({ mastered }) => mastered)) return null;
  const [icon, headline, advice, button] =
    left > 0
      ? [
          <Mic key="icon" />,
          `${left} ${left === 1 ? "section still needs" : "sections still need"} your recording.`,
          `Record ${left === 1 ? "it" : "them"}, or choose a voice${approved ? "" : ", before approving the script"}.`,
          "Record narration",
        ]
      : [
          <SlidersHorizontal key="icon" />,
          "Finish your narration.",
          "Clean up and level your recordings so every section sounds the same.",
          "Finish narration",
        ];
  return (
    <Banner
      tone="accent"
      icon={icon}
      actions={
        <Button size="sm" onClick={onOpen}>
          {button}
        </Button>
      }
    >
      <span className="font-medium">{headline}</span> <span className="text-muted">{advice}</span>
    </Banner>
  );
}
