import { expect, test, vi } from "vitest";
import { bufferingTracker } from "./buffering.ts";

test("footage that lacks data holds playback back, but not for longer than four seconds", () => {
  vi.stubGlobal("HTMLMediaElement", { HAVE_FUTURE_DATA: 3 });
  const stalled = { seeking: false, readyState: 2, error: null } as HTMLVideoElement;
  const fine = { ...stalled, readyState: 4 };
  const broken = { ...stalled, error: {} } as HTMLVideoElement;
  const now = 1000;
  vi.spyOn(performance, "now").mockReturnValue(now);
  const buffering = (after: number) => bufferingTracker.isBuffering(now + after);

  bufferingTracker.track("a", stalled, false);
  expect(buffering(0)).toBe(false); // Nothing plays yet.
  bufferingTracker.start();
  bufferingTracker.track("a", broken, false);
  bufferingTracker.track("a", stalled, true);
  expect(buffering(0)).toBe(false);
  bufferingTracker.track("a", stalled, false);
  expect([buffering(3900), buffering(4100)]).toEqual([true, false]);
  // Playback went on, and the footage is looked at again: it had its time.
  bufferingTracker.track("a", stalled, false);
  expect(buffering(4100)).toBe(false);
  bufferingTracker.track("a", fine, false);
  bufferingTracker.track("a", stalled, false);
  expect(buffering(100)).toBe(true);
  bufferingTracker.stop();
  expect(buffering(0)).toBe(false);
});
