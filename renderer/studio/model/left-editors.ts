import { api } from "../../api.ts";
import { toast } from "../../shell/kit/index.ts";
import type { StudioEditor } from "./studio-editor.ts";

let saves: Promise<unknown> = Promise.resolve();

/** Resolves when the editors that went away have saved what they held. */
export const lastSaves = () => saves;

const shown = new Set<StudioEditor>();
/** Editors that went away and couldn't save, by their video. */
const unsaved = new Map<string, StudioEditor>();

// The next workspace may have a video of the same name. The edits wait until their own is opened again.
api?.workspace.onOpened(() => {
  for (const [video, editor] of unsaved) {
    editor.abandon();
    keepUnsaved(editor, video);
  }
});

const noticeOf = (video: string) => `unsaved-edits:${video}`;

/**
 * For as long as an editor's screen is there; the returned function saves what the editor still holds. If that
 * fails, a notice says so, and the edits wait for another try, or for whoever comes back to the video. `video` is a text
 * of its own for every video.
 */
export function showEditor(editor: StudioEditor, video: string): () => void {
  shown.add(editor);
  const left = unsaved.get(video);
  if (left) {
    unsaved.delete(video);
    toast.dismiss(noticeOf(video));
    editor.resume(left);
  }
  return () => {
    shown.delete(editor);
    saves = Promise.all([saves, editor.leave().then(() => keepUnsaved(editor, video))]);
  };
}

function keepUnsaved(editor: StudioEditor, video: string): void {
  const { saveState, saveError } = editor.state;
  if (saveState === "saved" || shown.has(editor)) return void unsaved.delete(video);
  unsaved.set(video, editor);
  const tryAgain = () => void editor.saveNow().then(() => keepUnsaved(editor, video));
  toast.error("Your last edits of the video aren't saved", {
    id: noticeOf(video),
    description: saveError,
    duration: Infinity,
    action: editor.isAbandoned ? undefined : { label: "Try again", onClick: tryAgain },
  });
}
