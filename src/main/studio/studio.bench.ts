import fs from "node:fs";
import os from "node:os";
import path from "node:path";
import * as esbuild from "esbuild";
import { ALLOWED_IMPORTS } from "../../shared/studio.ts";
import { Workspace } from "../workspace/index.ts";
import { StudioSession } from "./session.ts";

const ROUNDS = 40;
const COMPONENTS = 20;

/** What an edited component costs from the watcher's report to the update for the page, beside compiling alone. */
export async function run(): Promise<void> {
  const workspace = Workspace.init(fs.mkdtempSync(path.join(os.tmpdir(), "studio-bench-")), {
    withStarter: true,
  });
  try {
    const [starter] = workspace.listComponents();
    const source = workspace.readText(starter!.path);
    const ids = Array.from({ length: COMPONENTS }, (_, index) => `components/Part${index}.tsx`);
    for (const id of ids) workspace.writeText(id, source);
    workspace.writeText("videos/bench/video.json", JSON.stringify(videoOf(ids)));

    const edited = ids[0]!;
    const save = (round: number) =>
      workspace.writeText(edited, `${source}\nexport const round = ${round};\n`);
    const session = await timeSession(workspace, edited, save);
    const bare = await timeCompiler(path.join(workspace.root, edited), save);
    console.log(
      `Saved component to update (1 of ${COMPONENTS}, ${source.split("\n").length} lines): ${describe(session)}; the compiler alone: ${describe(bare)}`,
    );
  } finally {
    workspace.close();
    fs.rmSync(workspace.root, { recursive: true });
  }
}

async function timeSession(
  workspace: Workspace,
  id: string,
  save: (round: number) => void,
): Promise<number[]> {
  let compiled: () => void = () => undefined;
  const session = new StudioSession(workspace, "bench", ({ modules }) => modules && compiled());
  const { diagnostics } = await session.open();
  if (diagnostics.some(({ severity }) => severity === "error")) throw new Error(diagnostics[0]!.message);
  const times = await timeRounds(save, () => {
    const update = new Promise<void>((resolve) => (compiled = resolve));
    session.onFilesChanged([id]);
    return update;
  });
  await session.dispose();
  return times;
}

async function timeCompiler(file: string, save: (round: number) => void): Promise<number[]> {
  const context = await esbuild.context({
    entryPoints: [file],
    bundle: true,
    write: false,
    format: "cjs",
    jsx: "automatic",
    external: [...ALLOWED_IMPORTS],
  });
  await context.rebuild();
  const times = await timeRounds(save, () => context.rebuild());
  await context.dispose();
  return times;
}

async function timeRounds(save: (round: number) => void, job: () => Promise<unknown>): Promise<number[]> {
  const times: number[] = [];
  for (let round = 0; round < ROUNDS; round++) {
    save(round);
    const start = performance.now();
    await job();
    times.push(performance.now() - start);
  }
  return times.sort((a, b) => a - b);
}

const describe = (sorted: number[]): string =>
  `${sorted[ROUNDS >> 1]!.toFixed(1)} ms (slowest ${sorted.at(-1)!.toFixed(1)} ms)`;

const videoOf = (ids: string[]) => ({
  schemaVersion: 4,
  slug: "bench",
  title: "Bench",
  formats: [{ id: "16x9", aspectRatio: "16:9", width: 1920, height: 1080 }],
  tracks: [
    {
      id: "main",
      clips: ids.map((id) => ({
        id,
        title: id,
        type: "component",
        component: `../../${id}`,
        durationInFrames: 30,
      })),
    },
  ],
});
