import { useEffect, useRef } from "react";
import { clamp } from "../../../src/shared/base/numbers.ts";
import {
  useAbsoluteFrame,
  useCurrentFrame,
  usePlayback,
  useSceneId,
  useSequenceDuration,
  useVideoConfig,
} from "../core/frame.tsx";
import { follow, setSpeed, type Tolerance } from "./follow.ts";
import { getAudioRegistry } from "./registry.ts";
import { loadedAddress, recordedAddress } from "./source.ts";
import { useElementId, useRegistered } from "./use-registered.ts";
import { buildVolumePerFrame, volumeAt, type Volume } from "./volume.ts";

export interface AudioProps {
  /** `staticFile("assets/audio/music.mp3")` */
  src: string;
  /** Frames after the start of the enclosing sequence at which the sound begins. */
  startFromFrame?: number | undefined;
  durationInFrames?: number | undefined;
  loop?: boolean | undefined;
  /** 1 by default; a function is asked for each frame of the sound. */
  volume?: Volume | undefined;
}

/** A sound of the video. It is heard in the preview and mixed into the export. */
export function Audio({ src, startFromFrame = 0, durationInFrames, loop = false, volume = 1 }: AudioProps) {
  const frame = useCurrentFrame();
  const start = useAbsoluteFrame() - frame + startFromFrame;
  const sequenceDuration = useSequenceDuration();
  const sceneId = useSceneId();
  const { fps, durationInFrames: totalFrames } = useVideoConfig();
  const { playing, muted } = usePlayback();

  const id = useElementId("audio");
  const remaining =
    sequenceDuration === undefined ? undefined : Math.max(1, sequenceDuration - startFromFrame);
  const length = durationInFrames === Infinity ? remaining : (durationInFrames ?? remaining);
  const soundFrame = frame - startFromFrame;
  const volumeNow = volumeAt(volume, Math.max(0, soundFrame));
  useRegistered(getAudioRegistry(), id, {
    id,
    src: recordedAddress(src),
    startFromFrame: start,
    ...(length !== undefined && { durationInFrames: length }),
    loop,
    ...(sceneId !== null && { sceneId }),
    volume: volumeNow,
    get volumePerFrame() {
      return buildVolumePerFrame({ totalFrames, startFromFrame: start, durationInFrames: length, volume });
    },
  });

  if (!playing && muted) return null;
  return (
    <AudioElementPlayer
      src={loadedAddress(src)}
      time={Math.max(0, soundFrame) / fps}
      playing={playing && soundFrame >= 0 && soundFrame < (length ?? Infinity)}
      muted={muted}
      loop={loop}
      volume={clamp(volumeNow, 0, 1)}
    />
  );
}

const TOLERANCE: Tolerance = { playing: 0.45, paused: 0.05 };

interface AudioElementPlayerProps {
  src: string;
  /** In seconds of the file. */
  time: number;
  playing: boolean;
  muted: boolean;
  loop?: boolean;
  volume: number;
  playbackRate?: number;
}

/** Sound that keeps to a time, as a player in the page. */
export function AudioElementPlayer({
  src,
  time,
  playing,
  muted,
  loop = false,
  volume,
  playbackRate = 1,
}: AudioElementPlayerProps) {
  const player = useRef<HTMLAudioElement>(null);
  const sync = () => follow(player.current!, { time, playing, loop }, TOLERANCE);
  useEffect(() => {
    player.current!.volume = volume;
    setSpeed(player.current!, playbackRate);
  }, [volume, playbackRate]);
  useEffect(sync);
  return (
    <audio
      ref={player}
      src={src}
      muted={muted}
      loop={loop}
      preload="auto"
      style={{ display: "none" }}
      onLoadedData={sync}
      onSeeked={sync}
    />
  );
}
