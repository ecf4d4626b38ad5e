import { expect, test } from "vitest";
import type { FilePeaks } from "../../../../src/shared/media/file-peaks.ts";
import { layerLevel, nodeWaveform } from "./peaks.ts";

const FPS = 10;
/** Ten seconds whose n-th second is n tenths loud. */
const rising: FilePeaks = { peaks: [0, 0.1, 0.2, 0.3, 0.4, 0.5, 0.6, 0.7, 0.8, 0.9], durationSeconds: 10 };
const layer = { src: "a", startFrame: 0, durationInFrames: 300, loop: false, volume: [1] };

test("a layer sounds where its media does", () => {
  const cases: [
    string,
    Partial<typeof layer> & { mediaStartSeconds?: number; mediaEndSeconds?: number },
    [number, number],
    number | null,
  ][] = [
    ["the louder end of the span", {}, [20, 40], 0.3],
    ["before it begins", { startFrame: 50 }, [20, 50], null],
    ["after its media", {}, [100, 110], null],
    ["trimmed media", { mediaStartSeconds: 5, mediaEndSeconds: 7 }, [10, 20], 0.6],
    ["round and round", { loop: true }, [120, 130], 0.2],
    ["across the end of a round", { loop: true, mediaEndSeconds: 4 }, [35, 45], 0.3],
    ["at half volume", { volume: [0.5] }, [80, 90], 0.4],
    ["with a volume for each frame", { volume: [...Array(85).fill(0), ...Array(5).fill(1)] }, [80, 85], 0],
    ["without any volume", { volume: [] }, [80, 90], 0.8],
  ];
  for (const [what, change, [from, to], expected] of cases) {
    const level = layerLevel({ ...layer, ...change }, rising, FPS, from, to);
    if (expected === null) expect(level, what).toBeNull();
    else expect(level, what).toBeCloseTo(expected);
  }
});

test("layers add up by their power, and silence has no bar", () => {
  const peaks = new Map([["a", { peaks: [0.6], durationSeconds: 1 }]]);
  const short = { ...layer, durationInFrames: 10 };
  const missing = { ...short, src: "b" };
  const [both, none] = nodeWaveform([short, short, missing], peaks, FPS, 20, 2);
  expect(both).toBeCloseTo(0.8485);
  expect(none).toBeNull();
  expect(nodeWaveform([short], peaks, FPS, 0, 2)).toEqual([null, null]);
});
