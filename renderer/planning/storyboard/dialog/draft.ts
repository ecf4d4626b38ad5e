import type { Scene } from "../../../../src/shared/workspace/storyboard.ts";
import { Drafts } from "../../../drafts.ts";
import { useStore } from "../../../store.ts";
import { onePerRecord } from "../../work.ts";
import type { FrameWork } from "../frame-work.ts";
import type { SceneEdit } from "../scenes.ts";

/** What the person has entered for a scene and not handed in yet. */
export interface Draft {
  /** Laid over the live scene, so that every field they don't touch follows it. */
  edits: SceneEdit[];
  /** Counts until the scene has another frame than the one whose prompt it was typed over. */
  prompt?: { text: string; over: string | undefined };
  /** What should change in the frame. */
  note: string;
  /** The description of a new component, while its panel is open. */
  newComponent?: string;
}

const EMPTY: Draft = { edits: [], note: "" };

/** By scene. Only "Cancel" loses what was typed. */
const draftsFor = onePerRecord(() => new Drafts<Draft>(EMPTY));

export function useDraft({ record, slug }: FrameWork, live: Scene | undefined) {
  const drafts = draftsFor(record, slug);
  const id = live?.id ?? "";
  const over = live?.imagePrompt;
  const { prompt, ...draft } = useStore(drafts).get(id) ?? EMPTY;
  return {
    ...draft,
    prompt: (prompt?.over === over ? prompt?.text : undefined) ?? over ?? "",
    update: (patch: Partial<Draft>) => drafts.update(id, () => patch),
    edit: (edit: SceneEdit) => drafts.update(id, ({ edits }) => ({ edits: [...edits, edit] })),
    setPrompt: (text: string) => drafts.update(id, () => ({ prompt: { text, over } })),
    /** For the texts that a frame was made with. Others may have been begun meanwhile. */
    dropUsed: (used: { note: string; prompt: string }) =>
      drafts.update(id, ({ note, prompt }) => ({
        note: note === used.note ? "" : note,
        prompt: prompt?.text === used.prompt ? undefined : prompt,
      })),
    drop: () => drafts.drop(id),
  };
}

export type SceneDraft = ReturnType<typeof useDraft>;

export const applyEdits = (scene: Scene, edits: readonly SceneEdit[]) =>
  edits.reduce((now, edit) => edit(now), scene);
