/** From a video's timeline to what is drawn: tracks are layers, clips follow one another, scenes hold both. */
export { computeClipPlacements, computeScenePlacements } from "./placements.ts";
export { TransitionSeries, CompositionFromManifest } from "./composition.tsx";
export type {
  Components,
  PropOverrides,
  TransitionSeriesProps,
  CompositionFromManifestProps,
} from "./composition.tsx";
