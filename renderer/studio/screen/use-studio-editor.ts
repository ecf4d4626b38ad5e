import { useEffect, useState } from "react";
import { onSaveNow } from "../../../src/shared/bridge/index.ts";
import { api } from "../../api.ts";
import { leaveEditor, StudioEditor } from "../editor/index.ts";
import type { StudioSession } from "../session/index.ts";

/** After the process has asked for all edits it closes the workspace, or goes on with it within this time. */
const LEAVING_MS = 3000;

/** The editor of a session's video, for as long as its screen is there. It follows the file, and saves before it goes. */
export function useStudioEditor(
  session: StudioSession,
  workspaceId: string,
  focusStack: () => readonly string[],
): StudioEditor {
  const [editor] = useState(
    () =>
      new StudioEditor({
        manifest: session.state.snapshot!.manifest!,
        save: (changes) => api.studio.save(session.slug, changes),
        focusStack,
      }),
  );
  useEffect(() => {
    const stops = [
      session.onUpdate(({ manifest }) => manifest && editor.diskChanged(manifest)),
      api.workspace.onOpened((now) => now?.manifest.id !== workspaceId && editor.abandon()),
      onSaveNow(() => {
        finishTyping();
        editor.settle();
        const saving = editor.saveNow();
        editor.hold(LEAVING_MS);
        return saving;
      }),
    ];
    // An update may have come before anybody listened.
    const { manifest } = session.state.snapshot!;
    if (manifest) editor.diskChanged(manifest);
    const sendRest = () => editor.sendRest();
    addEventListener("pagehide", sendRest);
    return () => {
      for (const stop of stops) stop();
      removeEventListener("pagehide", sendRest);
      leaveEditor(editor);
    };
  }, [editor, session, workspaceId]);
  return editor;
}

/** A field hands in what was typed when the keyboard leaves it. */
export function finishTyping(): void {
  if (document.activeElement instanceof HTMLElement) document.activeElement.blur();
}
