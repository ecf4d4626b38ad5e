import type { RenderAudioClip, RenderVideoClip, VideoFrameMap } from "../../../src/shared/render/media.ts";

/** What the drawn tree holds, by the id of the mounted element. */
export interface Registry<Clip> {
  clips: Map<string, Clip>;
}

/** `volume` is the factor at the frame that was drawn last. */
export type RegisteredSound = RenderAudioClip & { volume?: number };

/** Kept in the page's globals, so that every copy of this module on the page shares them. */
interface PageStores {
  __STORYBOARD_AUDIO__?: Registry<RegisteredSound>;
  __STORYBOARD_VIDEO__?: Registry<RenderVideoClip>;
  __STORYBOARD_VIDEO_FRAMES__?: VideoFrameMap;
}

const stores = (): PageStores => (typeof window === "undefined" ? {} : (window as PageStores));

/** The sounds of the drawn tree. */
export function getAudioRegistry(): Registry<RegisteredSound> {
  return (stores().__STORYBOARD_AUDIO__ ??= { clips: new Map() });
}

export function getVideoRegistry(): Registry<RenderVideoClip> {
  return (stores().__STORYBOARD_VIDEO__ ??= { clips: new Map() });
}

/** Copies, because the volume of a registered sound is only worked out when it is read. */
export function collectAudioClips(): RenderAudioClip[] {
  return Array.from(getAudioRegistry().clips.values(), (clip) => ({ ...clip }));
}

export function clearAudioClips(): void {
  getAudioRegistry().clips.clear();
}

export function collectVideoClips(): RenderVideoClip[] {
  return Array.from(getVideoRegistry().clips.values(), (clip) => ({ ...clip }));
}

export function clearVideoClips(): void {
  getVideoRegistry().clips.clear();
}

/** The stills that stand in for footage during an export. */
export const videoFrames = (): VideoFrameMap => stores().__STORYBOARD_VIDEO_FRAMES__ ?? {};

export function setVideoFrames(frames: VideoFrameMap): void {
  stores().__STORYBOARD_VIDEO_FRAMES__ = frames;
}
