import sharp from "sharp";
import { afterAll, beforeAll, expect, test } from "vitest";
import { video } from "../../../../stage/testing/stage-site.ts";
import type { RenderStatus } from "../../../shared/render/status.ts";
import { runFfmpeg } from "../ffmpeg/index.ts";
import { BARS, BARS_FILTER, barNumbers, soundOf } from "../testing/decode.ts";
import { RenderSite } from "../testing/render-site.ts";

/** One film, written as a newcomer would write it. Every sound in it has a pitch of its own. */

const FRAMES = 120;
const SMALL = { id: "small", aspectRatio: "16:9", width: 330, height: 180 };
const LEVEL = 0.08;
const PITCH = {
  trimmed: 400,
  scene: 700,
  fade: 1000,
  footageFade: 1300,
  condition: 1600,
  state: 1900,
  remounted: 2200,
  click: 2500,
  late: 2800,
  jump: 3100,
};
const CLICK_FRAMES = [10, 41, 72];

const IMPORTS = `import { useEffect, useState } from "react";
  import { AbsoluteFill, FrameOffsetProvider, interpolate, Sequence, useCurrentFrame } from "ostrel";
  import { Audio, Img, Video } from "ostrel/media";`;
const COMPONENTS = {
  "Trimmed.tsx": `${IMPORTS} export default () => <Video src="assets/trimmed.mov" endAt={4} />;`,
  "Long.tsx": `${IMPORTS} export default () => <Audio src="assets/scene.wav" />;`,
  "Sounds.tsx": `${IMPORTS}
    export default function Sounds() {
      const frame = useCurrentFrame();
      const [isOn, setOn] = useState(false);
      useEffect(() => setOn(frame >= 60), [frame]);
      const Remounted = () => <Audio src="assets/remounted.wav" />;
      return <>
        <Audio src="assets/fade.wav" volume={interpolate(frame, [0, 120], [0, 1])} />
        <Video src="assets/footageFade.mov" volume={interpolate(frame, [0, 120], [1, 0])} />
        {frame >= 30 && frame < 60 ? <Audio src="assets/condition.wav" /> : null}
        {isOn && <Audio src="assets/state.wav" />}
        <Remounted />
        {${JSON.stringify(CLICK_FRAMES)}.map((from) => <Sequence key={from} from={from}><Audio src="assets/click.wav" /></Sequence>)}
        <Audio src="assets/late.mov" />
        <Audio src="assets/jump.wav" volume={frame < 1 ? 0 : 1} />
      </>;
    }`,
  // From the top: the frame's number; that number behind glass, or under footage that covers six bars; a canvas or
  // frozen footage; and that footage playing behind a condition, or from a start that moves with every frame. The last
  // two rows begin with animations of ten numbers a second.
  "Picture.tsx": `${IMPORTS}
    const row = (index) => ({ position: "absolute", top: 45 * index, height: 45, width: "100%" });
    const footage = (index) =>
      <Video muted src="assets/bars.mp4" startFrom={1} endAt={5} style={{ ...row(index), objectFit: "fill" }} />;
    const paint = (canvas) => {
      const context = canvas?.getContext("2d");
      if (context) Object.assign(context, { fillStyle: "#fff" }).fillRect(0, 0, 300, 150);
    };
    export default function Picture() {
      const frame = useCurrentFrame();
      const during = (from, to) => frame >= from && frame < to;
      return <AbsoluteFill style={{ background: "#000" }}>{${BARS}}
        {during(20, 26) && <div style={{ ...row(1), backdropFilter: "invert(1)" }} />}
        {during(33, 37) && <style>{".glass::after { content: ''; position: absolute; inset: 0; backdrop-filter: invert(1) }"}</style>}
        <div className="glass" style={row(1)} />
        {during(50, 60) &&
          <Video muted src="assets/bars.mp4" startFrom={frame / 30} style={{ ...row(3), objectFit: "fill" }} />}
        {during(99, 108) && <Video muted src="assets/see-through.webm" style={{ ...row(1), objectFit: "fill" }} />}
        {during(108, 117) && <Video muted src="assets/see-through.mov" style={{ ...row(1), objectFit: "fill" }} />}
        {during(0, 50) && <Img src="assets/numbers.gif" style={row(2)} />}
        {during(0, 50) && <Img src="assets/numbers.webp" style={row(3)} />}
        {during(71, 80) && <canvas ref={paint} style={row(2)} />}
        {during(90, 110) && <>
          <FrameOffsetProvider absoluteFrame={frame} localFrame={115}>{footage(2)}</FrameOffsetProvider>
          {footage(3)}
        </>}
      </AbsoluteFill>;
    }`,
};

let site: RenderSite;
let film: string;
let statuses: RenderStatus[];
let loud: ReturnType<typeof soundOf>;

beforeAll(async () => {
  site = await RenderSite.open();
  const lavfi = (source: string) => ["-f", "lavfi", "-i", source];
  const make = (name: string, ...args: string[]) =>
    runFfmpeg({ args: [...args, site.file(`assets/${name}`)] });
  const picture = lavfi("color=s=64x64:d=4");
  for (const [name, hertz] of Object.entries(PITCH)) {
    const tone = lavfi(`aevalsrc=${LEVEL}*sin(${hertz}*2*PI*t):d=${name === "click" ? 0.08 : 4}:s=48000`);
    const start = name === "late" ? ["-itsoffset", "1.5"] : [];
    if (!["trimmed", "footageFade", "late"].includes(name)) await make(`${name}.wav`, ...tone);
    else await make(`${name}.mov`, ...picture, ...start, ...tone, "-c:a", "pcm_s16le");
  }
  await make("numbers.gif", ...lavfi("color=black:s=110x16:r=10:d=1"), "-vf", BARS_FILTER);
  const numbers = sharp(site.file("assets/numbers.gif"), { animated: true });
  await numbers.webp({ lossless: true }).toFile(site.file("assets/numbers.webp"));
  const covering = "format=yuva420p,geq=lum=235:cb=128:cr=128:a='if(lt(X,W*6/11),255,0)'";
  const seeThrough = [...lavfi("color=white:s=110x16:r=30:d=4"), "-vf", covering];
  await make("see-through.webm", ...seeThrough, "-c:v", "libvpx-vp9", "-auto-alt-ref", "0");
  await make("see-through.mov", ...seeThrough, "-c:v", "prores_ks", "-profile:v", "4444");
  await make("bars.mp4", ...lavfi("color=black:s=110x16:r=30:d=5"), "-vf", BARS_FILTER);

  const manifest = video(
    [
      [{ component: "Long.tsx", frames: FRAMES }],
      [{ component: "Trimmed.tsx", frames: 60 }],
      [{ component: "Sounds.tsx", frames: FRAMES }],
      [{ component: "Picture.tsx", frames: FRAMES }],
    ],
    [SMALL],
  );
  const [inner, ...others] = manifest.tracks;
  const scene = {
    id: "scene",
    title: "Scene",
    type: "scene" as const,
    durationInFrames: 30,
    tracks: [inner!],
  };
  await site.write({ ...manifest, tracks: [{ id: "scenes", clips: [scene] }, ...others] }, COMPONENTS);
  film = site.file("film.mp4");
  statuses = await site.export("test", film);
  expect(statuses.at(-1)).toEqual({ state: "done", video: "test", outputs: [film] });
  loud = soundOf(film);
});
afterAll(() => site[Symbol.asyncDispose]());

/** Seconds, each with the level that is heard in the 50 ms around it. */
test.each<[string, keyof typeof PITCH, Record<number, number>]>([
  ["footage ends with its clip", "trimmed", { 0.03: 1, 1.97: 1, 2.03: 0, 3: 0 }],
  ["a clip ends with its scene", "scene", { 0.97: 1, 1.03: 0, 3: 0 }],
  ["a sound follows a number for each frame", "fade", { 0.4: 0.1, 2: 0.5, 3.6: 0.9 }],
  ["footage follows a number for each frame", "footageFade", { 0.4: 0.9, 2: 0.5, 3.6: 0.1 }],
  ["a sound lasts as long as its condition", "condition", { 0.97: 0, 1.03: 1, 1.97: 1, 2.03: 0 }],
  ["a sound begins with the state that an effect sets", "state", { 1.97: 0, 2.03: 1, 3.9: 1 }],
  ["a sound whose element is new in every frame plays once", "remounted", { 0.5: 1, 2: 1, 3.9: 1 }],
  ["a file's silent beginning is kept", "late", { 0.5: 0, 1.47: 0, 1.53: 1, 3.9: 1 }],
  ["a jump in volume goes no further than it says", "jump", { 0.06: 1, 2: 1 }],
  [
    "a click is whole at any frame",
    "click",
    Object.fromEntries(
      CLICK_FRAMES.flatMap((frame) =>
        [
          [-0.027, 0],
          [0.025, 1],
          [0.055, 1],
          [0.107, 0],
        ].map(([after, level]) => [frame / 30 + after!, level!]),
      ),
    ),
  ],
])("%s", (_, name, levels) => {
  for (const [second, level] of Object.entries(levels)) {
    expect(loud(PITCH[name], Number(second)) / LEVEL, `at ${second} s`).toBeCloseTo(level, 1);
  }
});

test("every effect is in its frames, and the export goes through them once", () => {
  const row = (index: number) => barNumbers(film, `crop=iw:30:0:${45 * index + 8}`);
  const frames = Array.from({ length: FRAMES }, (_, frame) => frame);
  const during = (frame: number, from: number, to: number) => frame >= from && frame < to;
  const animated = (frame: number) => Math.floor(frame / 3) % 10;
  expect(row(0)).toEqual(frames);
  expect(row(1)).toEqual(
    frames.map((frame) => {
      if (during(frame, 20, 26) || during(frame, 33, 37)) return 2047 - frame;
      return during(frame, 99, 117) ? frame | 0b111111 : frame;
    }),
  );
  expect(row(2)).toEqual(
    frames.map((frame) => {
      if (frame < 50) return animated(frame);
      return during(frame, 71, 80) ? 2047 : during(frame, 90, 110) ? 145 : frame;
    }),
  );
  expect(row(3)).toEqual(
    frames.map((frame) => {
      if (frame < 50) return animated(frame);
      return during(frame, 50, 60) ? 2 * frame : during(frame, 90, 110) ? frame + 30 : frame;
    }),
  );
  expect(
    statuses.filter((status) => "message" in status && status.message === "Frame 5 of 120"),
  ).toHaveLength(1);
});
