import {
  findMedia,
  type MediaPlace,
  type Scene,
  type Storyboard,
} from "../../shared/workspace/storyboard.ts";

export function sceneOn(board: Storyboard, sceneId: string): Scene {
  const scene = board.scenes.find(({ id }) => id === sceneId);
  if (!scene) throw new Error("That scene is not on the storyboard.");
  return scene;
}

export function itemOn(board: Storyboard, assetId: string): MediaPlace {
  const place = findMedia(board, assetId);
  if (!place) throw new Error("That media item is not on the storyboard.");
  return place;
}
