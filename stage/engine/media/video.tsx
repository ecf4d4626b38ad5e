import {
  createContext,
  useContext,
  useLayoutEffect,
  useRef,
  useState,
  type CSSProperties,
  type ReactNode,
} from "react";
import { stillName } from "../../../src/shared/render/media.ts";
import {
  useAbsoluteFrame,
  useCurrentFrame,
  usePlayback,
  useSceneId,
  useSequenceDuration,
  useVideoConfig,
} from "../core/frame.tsx";
import { continueRender, delayRender } from "../core/readiness.ts";
import { follow, seek, startOf, type Tolerance } from "./follow.ts";
import {
  effectiveVideoEndAtSeconds,
  mediaTimeForFrame,
  videoClipCacheKey,
  videoClipDurationInFrames,
} from "./footage-time.ts";
import { useHeldImage } from "./held-image.ts";
import { getAudioRegistry, getVideoRegistry, videoFrames } from "./registry.ts";
import { loadedAddress, recordedAddress } from "./source.ts";
import { SurveyContext, useElementId, useRegistered } from "./use-registered.ts";
import { buildVolumePerFrame } from "./volume.ts";

export interface VideoProps {
  /** `staticFile("assets/video/interview.mp4")` */
  src: string;
  /** Second of the file at which the footage starts. */
  startFrom?: number | undefined;
  /** Second of the file at which it ends; without it the footage lasts as long as its sequence. */
  endAt?: number | undefined;
  style?: CSSProperties | undefined;
  className?: string | undefined;
  muted?: boolean | undefined;
  volume?: number | undefined;
  playbackRate?: number | undefined;
  /** How the footage fills its box; "cover" by default. */
  objectFit?: CSSProperties["objectFit"];
}

/** Which stretch of its file a piece of footage shows, and where it is in it. */
export function useFootage({ startFrom = 0, endAt, playbackRate = 1 }: VideoProps) {
  const localFrame = useCurrentFrame();
  const startFromFrame = useAbsoluteFrame() - localFrame;
  const sequenceDuration = useSequenceDuration();
  const { fps, durationInFrames: totalFrames } = useVideoConfig();
  const footage = {
    startFromSeconds: startFrom,
    endAtSeconds: playbackRate === 0 ? undefined : endAt, // Footage that stands still comes to no end.
    fps,
    playbackRate,
  };
  const clipDurationInFrames = videoClipDurationInFrames({
    ...footage,
    sequenceDurationInFrames: sequenceDuration ?? Math.max(1, totalFrames - startFromFrame),
  });
  const endAtSeconds = effectiveVideoEndAtSeconds({ ...footage, clipDurationInFrames });
  const time = mediaTimeForFrame({ ...footage, endAtSeconds, localFrame });
  return { localFrame, startFromFrame, clipDurationInFrames, endAtSeconds, time, fps, totalFrames };
}

/** Footage fills its box unless its own style says otherwise. */
export const footageStyle = ({ objectFit = "cover", style }: VideoProps): CSSProperties => ({
  width: "100%",
  height: "100%",
  objectFit,
  display: "block",
  ...style,
});

/** Footage, with its sound. */
export function Video(props: VideoProps) {
  const { startFrom = 0, muted = false, volume = 1, playbackRate = 1, className } = props;
  const footage = useFootage(props);
  const { startFromFrame, clipDurationInFrames, endAtSeconds, fps, totalFrames } = footage;
  const sceneId = useSceneId();
  const playback = usePlayback();
  const isSurveyed = useContext(SurveyContext);

  const id = useElementId("video");
  const src = recordedAddress(props.src);
  useRegistered(getVideoRegistry(), id, {
    id,
    src,
    startFromSeconds: startFrom,
    endAtSeconds,
    startFromFrame,
    playbackRate,
    muted,
    volume,
    ...(sceneId !== null && { sceneId }),
  });
  const soundId = `video-audio:${id}`;
  const sound = {
    id: soundId,
    src,
    startFromFrame,
    durationInFrames: clipDurationInFrames,
    loop: false,
    ...(sceneId !== null && { sceneId }),
    volume,
    get volumePerFrame() {
      return buildVolumePerFrame({
        totalFrames,
        startFromFrame,
        durationInFrames: clipDurationInFrames,
        volume,
      });
    },
    mediaStartSeconds: startFrom,
    mediaEndSeconds: endAtSeconds,
    playbackRate,
  };
  useRegistered(getAudioRegistry(), soundId, muted ? null : sound);

  const look = { className, style: footageStyle(props) };
  if (isSurveyed) return <div {...look} />;
  const key = videoClipCacheKey({ src, startFromSeconds: startFrom, endAtSeconds, fps, playbackRate });
  const stills = videoFrames()[key];
  if (stills) {
    // A sequence can begin between two frames, and then all of its own frames lie between two stills.
    const still = Math.min(Math.max(0, Math.round(footage.localFrame)), stills.frameCount - 1);
    return <ExtractedFrameImage {...look} src={loadedAddress(`${stills.basePath}/${stillName(still)}`)} />;
  }
  return (
    <Html5VideoFrame
      {...look}
      src={loadedAddress(props.src)}
      time={footage.time}
      muted={muted || playback.muted}
      playing={playback.playing && !muted}
    />
  );
}

/** How footage looks, whatever draws it. */
export interface FootageLook {
  className: string | undefined;
  style: CSSProperties;
}

/** Draws what stands in the place of footage that the browser can't decode. */
export const UnplayableContext = createContext<(footage: FootageLook & { src: string }) => ReactNode>(
  () => null,
);

/** A browser raises no error when it knows a file's sound and not its picture. */
export const isUnplayable = (player: HTMLVideoElement): boolean =>
  player.videoWidth === 0 && (player.error !== null || player.readyState >= HTMLMediaElement.HAVE_METADATA);

function ExtractedFrameImage({ src, ...look }: FootageLook & { src: string }) {
  const image = useHeldImage(`VideoFrame:${recordedAddress(src)}`);
  return <img {...look} ref={image} src={src} alt="" decoding="sync" />;
}

const TOLERANCE: Tolerance = { playing: 0.45, paused: 0 };

/**
 * A player that stands at the exact time before the frame is captured. Its picture is copied to a canvas: a player's
 * own reaches the screen apart from the page's, and on a busy computer after the capture.
 */
function Html5VideoFrame({
  src,
  time,
  muted,
  playing,
  ...look
}: FootageLook & { src: string; time: number; muted: boolean; playing: boolean }) {
  const player = useRef<HTMLVideoElement>(null);
  const canvas = useRef<HTMLCanvasElement>(null);
  const drawUnplayable = useContext(UnplayableContext);
  const [unplayableSrc, setUnplayableSrc] = useState<string>();
  useLayoutEffect(() => {
    if (!player.current) return;
    const handle = delayRender(`Html5Video:${recordedAddress(src)}:${time.toFixed(4)}`);
    const attempt = new AbortController();
    const release = () => {
      attempt.abort();
      continueRender(handle);
    };
    const video = player.current;
    void showTime(video, time, playing, attempt.signal)
      .then(() => attempt.signal.aborted || copyPicture(video, canvas.current!))
      .catch(() => {})
      .then(() => {
        if (!attempt.signal.aborted && isUnplayable(video)) setUnplayableSrc(src);
        release();
      });
    return release;
  }, [src, time, playing]);
  if (unplayableSrc === src) return drawUnplayable({ ...look, src });
  return (
    <canvas {...look} ref={canvas}>
      <video ref={player} src={src} muted={muted} playsInline preload="auto" />
    </canvas>
  );
}

function copyPicture(player: HTMLVideoElement, canvas: HTMLCanvasElement): void {
  if (player.videoWidth === 0) return;
  Object.assign(canvas, { width: player.videoWidth, height: player.videoHeight });
  canvas.getContext("2d")!.drawImage(player, 0, 0);
}

/** How long a picture may take to reach the page: on a busy computer, seconds. */
const PICTURE_MS = 10_000;

/** Called before something brings a new picture. What it returns waits until that is there, or for so long. */
function nextPicture(player: HTMLVideoElement): (ms: number) => Promise<unknown> {
  const shown = new Promise((resolve) => player.requestVideoFrameCallback(resolve));
  return (ms) => Promise.race([shown, new Promise((resolve) => setTimeout(resolve, ms))]);
}

async function showTime(player: HTMLVideoElement, time: number, playing: boolean, signal: AbortSignal) {
  if (player.error) return;
  if (startOf(player) === undefined) {
    const first = nextPicture(player);
    await nextEvent(player, "loadeddata", signal);
    // Else it would be taken for the sought one.
    if (!playing && player.videoWidth > 0) await first(PICTURE_MS);
  }
  if (signal.aborted) return;
  if (playing) return follow(player, { time, playing }, TOLERANCE);
  player.pause();
  const target = (startOf(player) ?? 0) + time;
  let knownEnd: number;
  do {
    knownEnd = player.duration;
    const before = player.currentTime;
    const sought = nextPicture(player);
    seek(player, target);
    await nextEvent(player, "seeked", signal);
    // The sought picture reaches the page after the event, or not at all when it was there already.
    const isThere = player.currentTime === before || player.videoWidth === 0;
    await sought(isThere ? 100 : PICTURE_MS);
    // A file whose times begin late may know its end only by and by.
  } while (target > knownEnd && player.duration > knownEnd && !signal.aborted);
}

/** Resolves on an event of the player; rejects when the player fails or the wait is over. */
function nextEvent(player: HTMLVideoElement, event: string, signal: AbortSignal): Promise<void> {
  return new Promise((resolve, reject) => {
    player.addEventListener(event, () => resolve(), { once: true, signal });
    player.addEventListener("error", reject, { once: true, signal });
    signal.addEventListener("abort", reject);
  });
}
