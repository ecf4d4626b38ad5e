import {
  findMedia,
  videoSources,
  type MediaItem,
  type Storyboard,
} from "../../../src/shared/workspace/storyboard.ts";

/** The item's file stays. */
export function removeAsset(board: Storyboard, id: string): Storyboard {
  const others = (items: MediaItem[]) => items.filter((item) => item.id !== id);
  return {
    ...board,
    ...(board.media && { media: others(board.media) }),
    scenes: board.scenes.map((scene) => (scene.assets ? { ...scene, assets: others(scene.assets) } : scene)),
  };
}

/** Appends the item to a scene, or for null to the whole video. It is no longer timed to a section then. */
export function moveAsset(board: Storyboard, id: string, sceneId: string | null): Storyboard {
  const place = findMedia(board, id);
  if (!place || (sceneId !== null && !board.scenes.some((scene) => scene.id === sceneId))) return board;
  const { sectionId: _, ...item } = place.asset;
  const rest = removeAsset(board, id);
  if (sceneId === null) return { ...rest, media: [...(rest.media ?? []), item] };
  return {
    ...rest,
    scenes: rest.scenes.map((scene) =>
      scene.id === sceneId ? { ...scene, assets: [...(scene.assets ?? []), item] } : scene,
    ),
  };
}

/** A default resolution was chosen for the model before, and goes with it. */
export function withDefaultModel(board: Storyboard, model: string | null): Storyboard {
  const { videoDefaults: _, ...rest } = board;
  return model ? { ...rest, videoDefaults: { model } } : rest;
}

/** The ids of all that one generation makes: the item, and the clips without a file that it builds on. */
export function generatedWith(
  board: Storyboard,
  id: string,
  lacksFile: (item: MediaItem) => boolean,
): string[] {
  const ids = new Set([id]);
  for (const next of ids) {
    for (const source of videoSources(findMedia(board, next)?.asset)) {
      const item = findMedia(board, source)?.asset;
      if (item && lacksFile(item)) ids.add(source);
    }
  }
  return [...ids];
}
