import { clamp } from "../../../src/shared/base/numbers.ts";

/** How far a player may be off its time, in seconds, before it is sent there. */
export interface Tolerance {
  playing: number;
  paused: number;
}

/**
 * Sends a player to the picture that is on at a time. Players cut times to whole microseconds, so the very start
 * of a picture would still show the one before.
 */
export function seek(player: HTMLMediaElement, time: number): void {
  player.currentTime = time + 0.0001;
}

/**
 * Brings a player to a time of its file and lets it play or rest there. Before its metadata has come it does
 * nothing; call it again then.
 */
export function follow(
  player: HTMLMediaElement,
  { time, playing, loop = false }: { time: number; playing: boolean; loop?: boolean },
  tolerance: Tolerance,
): void {
  if (player.readyState < HTMLMediaElement.HAVE_METADATA) return;
  const { duration } = player;
  const wraps = loop && duration > 0 && Number.isFinite(duration);
  const target = wraps ? time % duration : clamp(time, 0, duration);
  // A player that has come to its end would start over.
  const plays = playing && (loop || target < duration);

  let drift = Math.abs(player.currentTime - target);
  if (wraps) drift = Math.min(drift, duration - drift);
  if (!plays && !player.paused) player.pause();
  if (drift > (plays ? tolerance.playing : tolerance.paused) && !player.seeking) seek(player, target);
  if (plays && player.paused) player.play().catch(() => {});
}
