/*
 * Shows a narration step as a badge that opens the narration window, with wording and colour taken
 * from one table.
 */
import { Check, Mic, Video } from "lucide-react";
import type { NarrationStep } from "../../../../src/shared/narration/session.ts";
import { Badge, Tooltip, type Tone } from "../../../shell/kit/index.ts";

/**
 * The Record type demands an entry for each state, so a new state without a look is a type error.
 */
const LOOKS: Record<NarrationStep["state"] | "mastered", [label: string, tone: Tone]> = {
  mastered: ["Recorded", "success"],
  done: ["Recorded · not levelled", "warning"],
  "needs-review": ["Needs review", "warning"],
  recorded: ["Take not kept yet", "warning"],
  "not-recorded": ["Not recorded", "accent"],
};

/** How far the recording of a manual speaker's section is. */
export function RecordingChip({ step, onOpen }: { step: NarrationStep; onOpen: () => void }) {
  const isDone = step.state === "done";
  // Mastering shows only once a step is done: done and mastered reads "Recorded", while a mastered
  // step that needs review still reads "Needs review".
  const [label, tone] = LOOKS[isDone && step.mastered ? "mastered" : step.state];
  return (
    <Tooltip content="Open in the narration window">
      <button type="button" onClick={onOpen} className="flex rounded-sm transition-opacity hover:opacity-80">
        <Badge tone={tone}>
          {isDone ? <Check size={12} /> : <Mic size={12} />}
          {label}
          {step.video && <Video size={12} aria-label="With video" />}
        </Badge>
      </button>
    </Tooltip>
  );
}
