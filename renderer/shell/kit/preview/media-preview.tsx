import { AudioLines } from "lucide-react";
import { useEffect, useMemo, useRef, useState } from "react";
import { loadable } from "../../../../src/shared/addresses.ts";
import type { FilePeaks } from "../../../../src/shared/media/file-peaks.ts";
import { reportUnplayable } from "../audio/context.tsx";
import { Picture } from "./file-picture.tsx";
import { Footage } from "./footage.tsx";
import { loadFilePeaks, nodeWaveform, type WaveformBars } from "./peaks.ts";
import { PreviewPlayer, type PlayerState } from "./preview-player.tsx";
import { WaveBars } from "./wave-bars.tsx";

const BARS = 160;
/** Fine enough that rounding a file's length to frames is never seen. */
const BARS_FPS = 100;

export interface MediaPreviewProps {
  /** An address in the app's own form, or any other. */
  src: string;
  kind: "image" | "video" | "audio";
  title?: string;
  autoPlay?: boolean;
  note?: string;
}

/** Plays one media file, or shows one picture. */
export function MediaPreview({ src, kind, title, autoPlay = false, note }: MediaPreviewProps) {
  const media = useRef<HTMLVideoElement & HTMLAudioElement>(null);
  const [state, setState] = useState<PlayerState>({
    time: 0,
    duration: kind === "image" ? null : 0,
    playing: false,
  });
  const [loop, setLoop] = useState(true);
  const [muted, setMuted] = useState(false);
  const waveform = useFileBars(kind === "image" ? undefined : src);

  const read = () => {
    const element = media.current;
    if (!element) return;
    setState({
      time: element.currentTime,
      duration: Number.isFinite(element.duration) ? element.duration : 0,
      playing: !element.paused,
    });
  };
  useEffect(() => {
    if (!state.playing) return;
    let frame = requestAnimationFrame(function follow() {
      read();
      frame = requestAnimationFrame(follow);
    });
    return () => cancelAnimationFrame(frame);
  }, [state.playing]);

  const togglePlay = () => {
    const element = media.current;
    if (!element) return;
    // Footage says in its place that it can't be played.
    const report = () => kind === "audio" && element.error && reportUnplayable();
    if (element.paused) element.play().catch(report);
    else element.pause();
  };
  const seek = (time: number) => {
    if (media.current) media.current.currentTime = time;
    setState((now) => ({ ...now, time }));
  };

  const element = {
    ref: media,
    src: loadable(src),
    autoPlay,
    loop,
    muted,
    preload: "auto",
    onDurationChange: read,
    onPlay: read,
    onPause: read,
    onSeeked: read,
    onEnded: read,
    onTimeUpdate: read,
  };
  const progress = state.duration ? Math.min(100, (state.time / state.duration) * 100) : 0;
  return (
    <PreviewPlayer
      className="h-full"
      state={state}
      onTogglePlay={togglePlay}
      onSeek={seek}
      loop={loop}
      onLoopChange={setLoop}
      muted={muted}
      onMutedChange={setMuted}
      waveform={waveform}
      note={note}
      viewport={
        kind === "image" ? (
          <Picture src={loadable(src)} alt={title} className="size-full object-contain" />
        ) : kind === "video" ? (
          <Footage {...element} playsInline className="size-full object-contain" />
        ) : (
          <>
            <audio {...element} />
            {waveform ? (
              <div className="absolute inset-x-8 inset-y-1/4">
                <WaveBars bars={waveform} progress={progress} />
                <span
                  style={{ left: `${progress}%` }}
                  className="absolute -inset-y-3 -ml-px w-0.5 rounded-full bg-ink"
                />
              </div>
            ) : (
              <AudioLines size={40} strokeWidth={1.5} className="absolute inset-0 m-auto text-faint" />
            )}
          </>
        )
      }
    />
  );
}

/** The bars of a whole file, once they can be had. */
function useFileBars(src: string | undefined): WaveformBars | undefined {
  const [loaded, setLoaded] = useState<{ src: string; file: FilePeaks | null }>();
  useEffect(() => {
    if (src === undefined) return;
    let wanted = true;
    loadFilePeaks(src).then((file) => wanted && setLoaded({ src, file }));
    return () => {
      wanted = false;
    };
  }, [src]);

  const file = loaded?.src === src ? loaded?.file : undefined;
  return useMemo(() => {
    if (!file) return undefined;
    const durationInFrames = Math.round(file.durationSeconds * BARS_FPS);
    const layer = { src: "", startFrame: 0, durationInFrames, loop: false, volume: [1] };
    return nodeWaveform([layer], new Map([["", file]]), BARS_FPS, durationInFrames, BARS);
  }, [file]);
}
