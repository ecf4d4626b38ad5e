import { toast } from "../../kit/index.ts";
import type { StudioEditor } from "./studio-editor.ts";

let saves: Promise<unknown> = Promise.resolve();

/** Resolves when the editors that went away have saved what they held. */
export const lastSaves = () => saves;

/** Saves what an editor still holds when its screen goes away. If that fails, a notice keeps the edits for another try. */
export function leaveEditor(editor: StudioEditor): void {
  saves = Promise.all([saves, editor.leave().then(() => tellFailure(editor))]);
}

function tellFailure(editor: StudioEditor): void {
  const { saveState, saveError } = editor.state;
  if (saveState !== "error") return;
  toast.error("Your last edits of the video aren't saved", {
    description: saveError,
    duration: Infinity,
    action: { label: "Try again", onClick: () => void editor.saveNow().then(() => tellFailure(editor)) },
  });
}
