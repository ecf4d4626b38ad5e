/**
 * What a component of a video is written with. Everything that it draws follows from the current frame: the
 * same frame always gives the same picture.
 */
export {
  StoryboardProvider,
  FrameOffsetProvider,
  SceneProvider,
  useCurrentFrame,
  useAbsoluteFrame,
  useSequenceDuration,
  useVideoConfig,
  usePlayback,
  useSceneId,
} from "./frame.tsx";
export type { VideoConfig, Playback, StoryboardProviderProps, FrameOffsetProviderProps } from "./frame.tsx";
export { AbsoluteFill, Sequence, Series } from "./layout.tsx";
export type { AbsoluteFillProps, SequenceProps, SeriesSequenceProps } from "./layout.tsx";
export { interpolate, Easing } from "./interpolate.ts";
export type { EasingFunction, Extrapolation, InterpolateOptions } from "./interpolate.ts";
export { spring } from "./spring.ts";
export type { SpringConfig, SpringOptions } from "./spring.ts";
export {
  delayRender,
  continueRender,
  cancelRender,
  isRenderReady,
  waitForRenderReady,
  getPendingDelayLabels,
  resetDelayRenderState,
} from "./readiness.ts";
