import { expect, test, vi } from "vitest";
import { state } from "../state.ts";
import { video } from "../testing/stage-site.ts";
import { play } from "./playback.ts";

test("plays in real time, however unevenly the screen is drawn", () => {
  const START_MS = 5000;
  let tick: FrameRequestCallback;
  vi.stubGlobal("requestAnimationFrame", (callback: FrameRequestCallback) => (tick = callback));
  vi.spyOn(performance, "now").mockReturnValue(START_MS);
  state.manifest = video([[{ component: "Card.tsx", frames: 40 }]]);
  const frameAfter = (milliseconds: number) => {
    tick(START_MS + milliseconds);
    return state.frame;
  };

  play();
  expect([16, 32, 48, 64, 80, 510, 1010, 1290].map(frameAfter)).toEqual([0, 0, 1, 1, 2, 15, 30, 38]);
  expect([frameAfter(1310), state.playing]).toEqual([39, true]);
  expect([frameAfter(1340), state.playing]).toEqual([39, false]);
});
