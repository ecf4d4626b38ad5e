import { execFileSync } from "node:child_process";
import { expect, test } from "vitest";
import { detectVolumeSegments, volumeFilterFromEnvelope } from "./volume-envelope.ts";

test.each([
  [30, [], "volume=0"],
  [30, [0, 0.00005], "volume=0"],
  [30, [0.8, 0.8, 0.80005], "volume=0.8"],
  [30, [0, 0, 0, 1, 1, 1], "volume='if(lt(t\\,0.100000)\\,0\\,1)':eval=frame"],
  [10, [0, 0.5, 1, 1, 1], "volume='if(lt(t\\,0.300000)\\,0+(1-0)*(t-0.000000)/0.200000\\,1)':eval=frame"],
  [
    30,
    [1, 1, 0.5, 0.5, 0, 0],
    "volume='if(lt(t\\,0.066667)\\,1\\,if(lt(t\\,0.133333)\\,0.5\\,0))':eval=frame",
  ],
  [30, [0.2, 0.3, 0.4], "volume='0.2+(0.4-0.2)*(t-0.000000)/0.066667':eval=frame"],
])("at %s fps, %j becomes %s", (fps, volumePerFrame, filter) => {
  expect(volumeFilterFromEnvelope({ volumePerFrame, fps })).toBe(filter);
});

test("a fade takes the frame that it reaches, the next one starts after it", () => {
  expect(detectVolumeSegments([0, 0, 0.25, 0.5, 0.75, 1, 1, 0])).toEqual([
    { type: "plateau", startFrame: 0, endFrame: 2, gain: 0 },
    { type: "ramp", startFrame: 2, endFrame: 6, from: 0.25, to: 1 },
    { type: "ramp", startFrame: 6, endFrame: 8, from: 1, to: 0 },
  ]);
});

test("ffmpeg follows an envelope that changes all the time", () => {
  const fps = 10;
  const samplesPerFrame = 100;
  const volumePerFrame = Array.from({ length: 600 }, (_, frame) => ((frame * 7) % 11) / 10);
  const filters = ["asetnsamples=10", volumeFilterFromEnvelope({ volumePerFrame, fps })].join(",");
  const source = `aevalsrc=0.5:s=${fps * samplesPerFrame}:d=${volumePerFrame.length / fps}`;
  const output = execFileSync(
    "ffmpeg",
    ["-v", "error", "-f", "lavfi", "-i", source, "-af", filters, "-f", "f32le", "-"],
    { maxBuffer: 1e8 },
  );
  const heard = volumePerFrame.map((_, frame) => output.readFloatLE(frame * samplesPerFrame * 4) / 0.5);
  const furthest = Math.max(...heard.map((gain, frame) => Math.abs(gain - volumePerFrame[frame]!)));
  expect(furthest).toBeLessThan(0.01);
  const lowest = Math.min(...Array.from({ length: output.length / 4 }, (_, i) => output.readFloatLE(i * 4)));
  expect(lowest).toBeGreaterThanOrEqual(0);
});
