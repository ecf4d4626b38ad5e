/** Rules of the board's scenes. Edits find their scene by id, because they may be laid over a newer board. */
import { twoDigits } from "../../../src/shared/base/times.ts";
import { removedWithin, sectionSeconds } from "../../../src/shared/workspace/script-length.ts";
import type { ScriptRecording, ScriptSection } from "../../../src/shared/workspace/script.ts";
import type { Scene, Storyboard, StoryboardSource } from "../../../src/shared/workspace/storyboard.ts";

export type SceneEdit = (scene: Scene) => Scene;
export type Sections = ReadonlyMap<string, ScriptSection>;

/** Where a scene lies in the narration. */
export interface SceneTiming {
  start: number;
  seconds: number;
}

export const sceneNumber = (index: number) => twoDigits(index + 1);

export const newScene = (countBefore: number): Scene => ({
  id: `s${countBefore + 1}-${crypto.randomUUID().slice(0, 4)}`,
  title: "New scene",
  sectionIds: [],
  keyPoint: "",
  visual: "",
  onScreenText: "",
  components: [],
});

/** A section belongs to one scene, so the ones that the edit adds leave the scenes that had them. */
export function editScene(board: Storyboard, id: string, edit: SceneEdit): Storyboard {
  const before = board.scenes.find((scene) => scene.id === id);
  if (!before) return board;
  const after = edit(before);
  const added = new Set(after.sectionIds).difference(new Set(before.sectionIds));
  const leave = (scene: Scene): Scene =>
    scene.sectionIds.some((section) => added.has(section))
      ? { ...scene, sectionIds: scene.sectionIds.filter((section) => !added.has(section)) }
      : scene;
  return { ...board, scenes: board.scenes.map((scene) => (scene === before ? after : leave(scene))) };
}

/** The moved scene takes the target's place. */
export function moveScene(board: Storyboard, fromId: string, toId: string): Storyboard {
  const indexOf = (id: string) => board.scenes.findIndex((scene) => scene.id === id);
  const [from, to] = [indexOf(fromId), indexOf(toId)];
  if (from < 0 || to < 0) return board;
  return { ...board, scenes: board.scenes.toSpliced(from, 1).toSpliced(to, 0, board.scenes[from]!) };
}

export const sceneSources = ({ sources }: Scene): StoryboardSource[] =>
  sources?.length ? sources : ["component"];

/** The last source can't be switched off. */
export function switchSource(scene: Scene, source: StoryboardSource, on: boolean): Scene {
  const others = sceneSources(scene).filter((other) => other !== source);
  return { ...scene, sources: on || others.length === 0 ? [...others, source] : others };
}

/** The scene with or without a section of the script, whose order is kept. */
export function coverSection(scene: Scene, section: string, on: boolean, sections: Sections): Scene {
  const others = scene.sectionIds.filter((other) => other !== section);
  if (!on) return { ...scene, sectionIds: others };
  const order = [...sections.keys()];
  const sectionIds = [...others, section].sort((a, b) => order.indexOf(a) - order.indexOf(b));
  return { ...scene, sectionIds };
}

/** A scene made of slices of the recording lies where they were said; any other follows the one before. */
export function sceneTimings({
  scenes,
  sections,
  removed,
}: { scenes: readonly Scene[]; sections: Sections } & Pick<ScriptRecording, "removed">): SceneTiming[] {
  let cursor = 0;
  return scenes.map(({ sectionIds }) => {
    const covered = sectionIds.flatMap((id) => sections.get(id) ?? []);
    const slices = covered.flatMap(({ recording }) => recording ?? []);
    if (slices.length > 0 && slices.length === covered.length) {
      const start = Math.min(...slices.map((slice) => slice.start));
      cursor = Math.max(...slices.map((slice) => slice.end));
      return { start, seconds: cursor - start - removedWithin({ removed, start, end: cursor }) };
    }
    const timing = {
      start: cursor,
      seconds: covered.reduce((sum, section) => sum + sectionSeconds(section), 0),
    };
    cursor += timing.seconds;
    return timing;
  });
}

export const sceneNarration = ({ scene, sections }: { scene: Scene; sections: Sections }) =>
  scene.sectionIds
    .map((id) => sections.get(id)?.text ?? "")
    .join(" ")
    .trim();
