/*
 * Builds the operations that the rows call on their sections. Edits go to the record as functions
 * of the script, so they don't write back the copy that a row was drawn with. Whatever would end
 * the use of the user's own voice, or delete it, asks for confirmation first. A deletion made
 * through the record leaves a notice and an undo function in the deletions map, which the notice's
 * button and undoDeletion share.
 */
import { excerpt } from "../../../../src/shared/base/excerpt.ts";
import { formatSeconds } from "../../../../src/shared/base/times.ts";
import type { NarrationStep } from "../../../../src/shared/narration/session.ts";
import {
  speakerMode,
  type Script,
  type ScriptSection,
  type Speaker,
} from "../../../../src/shared/workspace/script.ts";
import { toast, type Confirmation } from "../../../shell/kit/index.ts";
import { newId } from "../../work.ts";
import {
  addSection,
  assignSpeaker,
  chooseSpeaker,
  restoreSection,
  returnToRecording,
  setText,
} from "../model/edits.ts";
import { removeSection } from "../model/recording.ts";
import type { SpeakerChoice } from "../model/speakers.ts";
import { newSpeaker, type ScriptWork } from "../script-work.ts";

/** How long the notice offers to take a deletion back. */
const UNDO_MS = 20_000;

/** Notice → what takes the deletion back that it tells of. */
export type Deletions = Map<string | number, () => void>;

interface Tab {
  work: ScriptWork;
  select: (sectionId: string) => void;
  play: (section: ScriptSection) => void;
  ask: (confirmation: Confirmation) => void;
  /** By their notices, the latest last. */
  deletions: Deletions;
}

export type SectionActions = ReturnType<typeof sectionActions>;

/** What can be done to a section. One object serves all rows for the tab's life, so typing draws only its own row. */
export function sectionActions({ work, select, play, ask, deletions }: Tab) {
  const { record } = work;

  function remove(sectionId: string) {
    // Undo needs the script from before to find the section again. It is handed over beside the
    // script of that later moment, so edits made in between aren't replaced by this old state.
    const before = record.state.value!;
    record.edit((script) => removeSection({ script, sectionId }));
    // Serves the notice's button as well as undoDeletion. It takes its own entry out first, so one
    // deletion can't be undone twice. It may name notice before the declaration because it runs
    // only after toast has returned.
    const undo = () => {
      deletions.delete(notice);
      toast.dismiss(notice);
      record.edit((script) => restoreSection(script, before, sectionId));
    };
    const notice = toast("Section deleted", {
      duration: UNDO_MS,
      action: { label: "Undo", onClick: undo },
    });
    // A Map keeps the order of insertion, which is how undoDeletion finds the latest.
    deletions.set(notice, undo);
  }

  /** Asks first when another speaker ends the use of the user's own voice. */
  function guardRecording(section: ScriptSection, toManual: boolean, change: (script: Script) => Script) {
    const run = () => record.edit(change);
    // No question is needed if the section isn't tied to the transcribed recording and either has
    // no take or goes to another manual speaker. Moving a take to a generated voice asks, and
    // leaving the transcribed recording asks whoever comes next.
    if (!section.recording && (!section.take || toManual)) return run();
    ask({
      title: "Stop using your recording here?",
      description: section.recording
        ? "This section will no longer use the transcribed audio. Its words stay and become editable, and its narration will need to be generated or recorded."
        : "This section will no longer use the audio you recorded. Its original script text comes back. Your recording is kept, so switching back to the manual speaker offers it again.",
      confirm: "Stop using the recording",
      reversible: true,
      run,
    });
  }

  return {
    record,
    select,
    play,
    narrate: (sectionId: string) => void work.narrate(sectionId),
    openNarration: (sectionId: string) => work.openNarration(sectionId),
    setText: (sectionId: string, text: string) => record.edit((script) => setText(script, sectionId, text)),

    add(afterId?: string) {
      // Made outside the edit, so the section that was added can be selected by the same id.
      const id = newId();
      record.edit((script) => addSection(script, id, afterId));
      select(id);
    },

    assign(section: ScriptSection, speaker: Speaker) {
      guardRecording(section, speakerMode(speaker) === "manual", (script) =>
        assignSpeaker(script, section.id, speaker),
      );
    },

    choose(section: ScriptSection, choice: SpeakerChoice) {
      // Made before the question is asked, so the edit depends only on the script it is given.
      const fresh = newSpeaker();
      guardRecording(section, choice.kind === "manual", (script) =>
        chooseSpeaker(script, section.id, choice, fresh),
      );
    },

    // The words differ from the transcribed ones only if they were changed since, and only then
    // does the question warn of losing them.
    returnToRecording({ id, text, transcribed }: ScriptSection) {
      ask({
        title: "Go back to your recording?",
        description:
          text === transcribed?.text
            ? "This section goes back to what you said in your recording, with its original timing."
            : "This section goes back to what you said in your recording. Your edits to its words will be replaced.",
        confirm: "Use the recording",
        reversible: true,
        run: () => record.edit((script) => returnToRecording(script, id)),
      });
    },

    remove(section: ScriptSection, step: NarrationStep | undefined) {
      // The part of the recording that the section stands for: the slice in use, with the present
      // words, or else the one it was first transcribed from. A section with either is treated as
      // a cut from the video, even if it also has a take.
      const slice = section.recording ? { ...section.recording, text: section.text } : section.transcribed;
      if (slice) {
        ask({
          title: "Delete this section?",
          description: `“${excerpt(slice.text)}” (${formatSeconds(slice.start)} – ${formatSeconds(slice.end)}) will be cut from your video. Your original recording file isn't changed.`,
          confirm: "Delete section",
          // This is the function declared above, not this method, whose name isn't in scope here.
          run: () => remove(section.id),
        });
      } else if (section.take || step?.session) {
        // A session counts as well, so audio that was recorded but not yet kept isn't deleted
        // without a question.
        ask({
          title: "Delete this section and its recording?",
          description:
            "The section and your recording of it will be permanently deleted. This can't be undone.",
          confirm: "Delete section",
          // Leaves no entry in deletions, so the question is the only chance to turn back.
          run: () => work.deleteWithTake(section.id),
        });
      } else {
        remove(section.id);
      }
    },
    // Does nothing when the map is empty. Called again it goes one deletion further back, as each
    // undo removes its own entry.
    undoDeletion: () => [...deletions.values()].at(-1)?.(),

    /** Call when the script is another: an old section would land in the new text, and end its review. */
    forgetDeletions() {
      for (const notice of deletions.keys()) toast.dismiss(notice);
      deletions.clear();
    },
  };
}
