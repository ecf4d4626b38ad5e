import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { SYSTEM_CLOCK } from "../../clock.ts";
import { TakePlayer } from "./take-player.ts";

class FakeMedia extends EventTarget {
  currentTime = 0;
  paused = true;

  async play() {
    this.paused = false;
    this.dispatchEvent(new Event("play"));
  }

  pause() {
    this.paused = true;
    queueMicrotask(() => this.dispatchEvent(new Event("pause")));
  }
}

// As in a covered window: no display frame ever comes.
beforeEach(() => {
  vi.useFakeTimers();
  vi.stubGlobal("requestAnimationFrame", () => 0).stubGlobal("cancelAnimationFrame", () => {});
});
afterEach(() => void vi.useRealTimers().unstubAllGlobals());

function setUp(
  segments = [
    { start: 1, end: 2 },
    { start: 3, end: 4 },
  ],
) {
  const media = new FakeMedia();
  const player = new TakePlayer(SYSTEM_CLOCK, () => segments);
  player.attach(media as unknown as HTMLMediaElement);
  /** Returns the starts of the quarter seconds that were heard. */
  const listen = (quarters: number) => {
    const heard = [];
    while (!media.paused && heard.length < quarters) {
      heard.push(media.currentTime);
      media.currentTime += 0.25;
      vi.advanceTimersByTime(250);
    }
    return heard;
  };
  return { player, listen };
}

test("plays only what is kept, without display frames, and ends ready to play again", () => {
  const { player, listen } = setUp();
  player.toggle();
  expect(listen(20)).toEqual([1, 1.25, 1.5, 1.75, 3, 3.25, 3.5, 3.75]);
  expect(player.state).toEqual({ playing: false, time: 1 });
  expect(vi.getTimerCount()).toBe(0);
});

test.each([
  [2.5, 3, 3],
  [4.5, 4.5, 1],
  [3.97, 3.97, 1],
])("a seek to %f stands at %f and plays from %f", (time, stands, plays) => {
  const { player, listen } = setUp();
  player.seek(time);
  expect(player.state.time).toBe(stands);
  player.toggle();
  expect(listen(1)).toEqual([plays]);
});

test("with every word cut, nothing is skipped", () => {
  const { player, listen } = setUp([]);
  player.playFrom(2);
  expect(listen(2)).toEqual([2, 2.25]);
});
