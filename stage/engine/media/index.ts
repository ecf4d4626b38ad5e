/** Images, sound and footage for the components of a video. */
export { staticFile } from "./source.ts";
export { Img } from "./image.tsx";
export type { ImgProps } from "./image.tsx";
export { Audio } from "./audio.tsx";
export type { AudioProps } from "./audio.tsx";
export { Video } from "./video.tsx";
export type { VideoProps } from "./video.tsx";
export { buildVolumePerFrame } from "./volume.ts";
export type { Volume } from "./volume.ts";
export {
  getAudioRegistry,
  collectAudioClips,
  clearAudioClips,
  collectVideoClips,
  clearVideoClips,
} from "./registry.ts";
export {
  videoClipDurationInFrames,
  effectiveVideoEndAtSeconds,
  mediaTimeForFrame,
  videoClipCacheKey,
} from "./footage-time.ts";
