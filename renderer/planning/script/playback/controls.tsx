import { useEffect, useRef, useState } from "react";
import { twoDigits } from "../../../../src/shared/base/times.ts";
import {
  reportUnplayable,
  Slider,
  useAudioPlayer,
  useAudioState,
  useAudioTime,
  type AudioItem,
} from "../../../shell/kit/index.ts";

/** "1:05", or with `padded` "01:05"; hours come first from one hour on. */
export function formatPlayTime(seconds: number, { padded = false } = {}): string {
  const whole = Number.isFinite(seconds) ? Math.max(0, Math.floor(seconds)) : 0;
  const minutes = Math.floor(whole / 60);
  const front =
    minutes >= 60
      ? `${Math.floor(minutes / 60)}:${twoDigits(minutes % 60)}`
      : padded
        ? twoDigits(minutes)
        : minutes;
  return `${front}:${twoDigits(whole % 60)}`;
}

/**
 * Plays an item when its view appears. When the file is replaced later, the old sound is never resumed: a playing
 * player starts on the new one, a paused one lets go.
 */
export function useAutoplay({ id, src, slice }: AudioItem): void {
  const player = useAudioPlayer();
  const [firstSrc] = useState(src);
  const { start, end = 0 } = slice ?? {};
  useEffect(() => {
    if (src !== firstSrc && !player.state.playing) return player.stop();
    player.play({ id, src, slice: start === undefined ? undefined : { start, end } }).catch(reportUnplayable);
  }, [player, id, src, firstSrc, start, end]);
}

/** The sound pauses while the bar is dragged. `step` is in seconds. */
export function ProgressBar({ step }: { step: number }) {
  const player = useAudioPlayer();
  const duration = useAudioState((state) => state.duration);
  const time = useAudioTime();
  const wasPlaying = useRef(false);
  return (
    <div
      onPointerDownCapture={() => {
        wasPlaying.current = !!duration && player.state.playing;
        if (wasPlaying.current) player.pause();
      }}
      onLostPointerCapture={() => {
        if (wasPlaying.current && player.position.state < duration!) player.play().catch(reportUnplayable);
        wasPlaying.current = false;
      }}
      onKeyDown={(event) => {
        if (event.key !== " ") return;
        event.preventDefault();
        player.toggle().catch(reportUnplayable);
      }}
      className="flex min-w-16 flex-1"
    >
      <Slider
        label="Position"
        valueText={formatPlayTime(time)}
        min={0}
        max={duration || 1}
        step={step}
        value={time}
        disabled={!duration}
        onChange={(seconds) => player.seek(seconds)}
      />
    </div>
  );
}
