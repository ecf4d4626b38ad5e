import { reportFrame, reportPreviewStatus } from "../reports.ts";
import { currentDuration, state } from "../state.ts";
import { bufferingTracker } from "./buffering.ts";
import { draw, drawNow } from "./draw.tsx";

/** When the clock was last read, in milliseconds, and the part of a frame that has passed since. */
let lastStep = 0;
let passed = 0;

export function play(): void {
  if (state.playing) return;
  if (state.frame >= currentDuration() - 1) state.frame = 0;
  state.playing = true;
  bufferingTracker.start();
  lastStep = performance.now();
  passed = 0;
  draw();
  reportFrame();
  requestAnimationFrame(playbackTick);
}

export function pause(): void {
  state.playing = false;
  state.buffering = false;
  bufferingTracker.stop();
  draw();
  reportFrame();
  reportPreviewStatus();
}

/**
 * Goes to another frame. While playing, sound and footage only follow a large step by themselves; so they stand
 * still for one draw, which brings them to the very place, and go on from there.
 */
export function seek(frame: number): void {
  state.frame = frame;
  if (!state.playing) return;
  state.playing = false;
  drawNow();
  state.playing = true;
}

/** Moves on by as many frames as time has passed, so that a late tick skips some and stays in step. */
function playbackTick(now: number): void {
  if (!state.playing || !state.manifest) return;
  const buffering = bufferingTracker.isBuffering(now);
  if (buffering !== state.buffering) {
    state.buffering = buffering;
    draw();
    reportPreviewStatus();
  }
  if (buffering) passed = 0;
  else advance(((now - lastStep) / 1000) * state.manifest.fps);
  lastStep = now;
  if (state.playing) requestAnimationFrame(playbackTick);
}

function advance(frames: number): void {
  passed += frames;
  const whole = Math.floor(passed);
  if (whole <= 0) return;
  passed -= whole;
  const duration = currentDuration();
  const next = state.frame + whole;
  if (next < duration) {
    state.frame = next;
  } else if (state.loop) {
    seek(next % duration);
  } else {
    state.frame = duration - 1;
    state.playing = false;
    bufferingTracker.stop();
  }
  draw();
  reportFrame();
}
