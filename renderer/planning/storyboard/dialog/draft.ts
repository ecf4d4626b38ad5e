import { useState } from "react";
import type { Scene } from "../../../../src/shared/workspace/storyboard.ts";
import type { SceneEdit } from "../scenes.ts";

/** What the person has entered for the open scene. */
export interface Draft {
  sceneId: string | undefined;
  /** Laid over the live scene, so that every field they don't touch follows it. */
  edits: SceneEdit[];
  /** The stored prompt that `prompt` started from. */
  imagePrompt: string | undefined;
  prompt: string;
  /** What should change in the frame. */
  note: string;
  /** The description of a new component, while its panel is open. */
  newComponent?: string;
}

const draftFor = (scene: Scene | undefined): Draft => ({
  sceneId: scene?.id,
  edits: [],
  imagePrompt: scene?.imagePrompt,
  prompt: scene?.imagePrompt ?? "",
  note: "",
});

/** Starts afresh for each scene. A new frame shows the prompt that it was made from. */
export function useDraft(live: Scene | undefined) {
  const [draft, setDraft] = useState(() => draftFor(live));
  if (draft.sceneId !== live?.id) setDraft(draftFor(live));
  else if (live?.imagePrompt && live.imagePrompt !== draft.imagePrompt) {
    setDraft({ ...draft, imagePrompt: live.imagePrompt, prompt: live.imagePrompt });
  }
  const { sceneId } = draft;
  return {
    ...draft,
    /** Does nothing once another scene is open. */
    update: (patch: Partial<Draft>) =>
      setDraft((now) => (now.sceneId === sceneId ? { ...now, ...patch } : now)),
    edit: (edit: SceneEdit) => setDraft((now) => ({ ...now, edits: [...now.edits, edit] })),
  };
}

export type SceneDraft = ReturnType<typeof useDraft>;

export const applyEdits = (scene: Scene, edits: readonly SceneEdit[]) =>
  edits.reduce((now, edit) => edit(now), scene);
