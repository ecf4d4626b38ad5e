import { useEffect, useLayoutEffect, useRef, useState } from "react";
import { clamp } from "../../src/shared/base/numbers.ts";
import { usePlayback } from "../engine/core/index.ts";
import { follow, setSpeed } from "../engine/media/follow.ts";
import type { VideoProps } from "../engine/media/index.ts";
import { loadedAddress, recordedAddress } from "../engine/media/source.ts";
import { useElementId } from "../engine/media/use-registered.ts";
import { footageStyle, isUnplayable, useFootage } from "../engine/media/video.tsx";
import { bufferingTracker } from "../view/buffering.ts";
import { UnplayableFootage } from "./unplayable-footage.tsx";

const TELLING_EVENTS = [
  "waiting",
  "seeking",
  "seeked",
  "canplay",
  "canplaythrough",
  "playing",
  "loadeddata",
  "durationchange",
  "error",
  "stalled",
];

/** What has just been taken off the page: footage that is made anew shows it until its player has a picture. */
const leaving: { src: string; last: HTMLVideoElement | HTMLCanvasElement }[] = [];

function drawLast(canvas: HTMLCanvasElement, src: string): void {
  const found = leaving.findIndex((one) => one.src === src);
  if (found < 0) return;
  const { last } = leaving.splice(found, 1)[0]!; // Another player of the same file finds its own.
  const [width, height] =
    last instanceof HTMLVideoElement ? [last.videoWidth, last.videoHeight] : [last.width, last.height];
  if (width === 0) return; // It never had a picture.
  Object.assign(canvas, { width, height });
  canvas.getContext("2d")!.drawImage(last, 0, 0);
}

/** A player that isn't drawn at all has no picture ready when it is to be seen. */
const WAITING = { position: "absolute", opacity: 0.001 } as const;

/** Footage that plays by itself and is only sent elsewhere when it has drifted away from the video's frame. */
export function PreviewVideo(props: VideoProps) {
  const { className, muted = false, volume = 1, playbackRate = 1 } = props;
  const { time, endAtSeconds, fps } = useFootage(props);
  const playback = usePlayback();
  const atEnd = time >= endAtSeconds - 1 / fps;
  const playing = playback.playing && !atEnd;

  const id = useElementId("preview-video");
  const player = useRef<HTMLVideoElement>(null);
  const standIn = useRef<HTMLCanvasElement>(null);
  const src = loadedAddress(props.src);
  /** The source whose picture has come. A player first shows the beginning of its file, wherever it is to start. */
  const [shownSrc, setShownSrc] = useState<string>();
  const [unplayableSrc, setUnplayableSrc] = useState<string>();
  const sync = () => {
    const video = player.current!;
    bufferingTracker.track(id, video, atEnd);
    follow(video, { time, playing }, { playing: 0.25, paused: 0.5 / fps });
    if (isUnplayable(video)) setUnplayableSrc(src);
    else if (video.readyState >= HTMLMediaElement.HAVE_CURRENT_DATA && !video.seeking) setShownSrc(src);
  };
  const latestSync = useRef(sync);
  useEffect(() => {
    latestSync.current = sync;
    sync();
  });

  // A layout effect ends together with the ref. Any other ends later, and a removed player still sends events.
  useLayoutEffect(() => {
    const video = player.current!;
    const listener = () => latestSync.current();
    for (const event of TELLING_EVENTS) video.addEventListener(event, listener);
    return () => {
      for (const event of TELLING_EVENTS) video.removeEventListener(event, listener);
      bufferingTracker.forget(id);
    };
  }, [id]);
  useLayoutEffect(() => {
    // The same for every version of the file.
    const file = recordedAddress(src);
    if (standIn.current) drawLast(standIn.current, file);
    return () => {
      // oxlint-disable-next-line react/exhaustive-deps -- what is shown at the end
      leaving.push({ src: file, last: standIn.current ?? player.current! });
      setTimeout(() => leaving.splice(0));
    };
  }, [src]);
  useEffect(() => {
    const video = player.current!;
    video.volume = clamp(volume, 0, 1);
    setSpeed(video, playbackRate);
  }, [volume, playbackRate]);

  const isPlayable = unplayableSrc !== src;
  const isShown = isPlayable && shownSrc === src;
  const look = { className, style: footageStyle(props) };
  return (
    <>
      <video
        {...look}
        ref={player}
        src={src}
        style={isShown ? look.style : isPlayable ? WAITING : { display: "none" }}
        muted={muted || playback.muted}
        playsInline
        preload="auto"
        // The browser may leave a picture unpainted that comes just as the player's box opens, unless it is waited for.
        onSeeked={({ currentTarget }) => currentTarget.requestVideoFrameCallback(() => {})}
      />
      {isPlayable && !isShown && <canvas {...look} ref={standIn} />}
      {!isPlayable && <UnplayableFootage {...look} src={src} />}
    </>
  );
}
