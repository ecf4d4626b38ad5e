import { readdirSync, statSync } from "node:fs";
import { mkdir, readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { build as bundle } from "esbuild";
import { build as buildPage } from "vite";
import { buildComponentTypes } from "./component-types.ts";

const root = fileURLToPath(new URL("..", import.meta.url));

/** What is built, and from which files. */
const OUTPUTS: { name: string; sources: string[]; build(): Promise<unknown> }[] = [
  {
    name: "pages",
    sources: ["renderer", "src/shared", "package-lock.json"],
    build: () => buildPage({ configFile: join(root, "renderer/vite.config.ts"), logLevel: "warn" }),
  },
  {
    name: "stage",
    sources: ["stage", "src/shared", "package-lock.json"],
    build: () => buildPage({ configFile: join(root, "stage/vite.config.ts"), logLevel: "warn" }),
  },
  {
    name: "component-types",
    sources: ["scripts/component-types.ts", "stage/engine", "src/shared", "package-lock.json"],
    build: () => buildComponentTypes(join(root, "build/component-types")),
  },
  {
    name: "preload",
    sources: ["src/main/shell/preload.ts", "src/shared"],
    build: () =>
      bundle({
        entryPoints: [join(root, "src/main/shell/preload.ts")],
        outfile: join(root, "build/preload.js"),
        bundle: true,
        format: "iife",
        target: "chrome130",
      }),
  },
];

/** Builds the pages whose sources have changed since their last build. */
export async function buildPages(): Promise<void> {
  const stale = [];
  for (const output of OUTPUTS) {
    const stamp = join(root, "build", `.${output.name}`);
    const state = stateOf(output.sources);
    if ((await readFile(stamp, "utf8").catch(() => "")) !== state) stale.push({ output, stamp, state });
  }
  if (stale.length === 0) return;
  console.log(`Building ${stale.map(({ output }) => output.name).join(", ")}…`);
  await mkdir(join(root, "build"), { recursive: true });
  await Promise.all(
    stale.map(async ({ output, stamp, state }) => {
      await output.build();
      await writeFile(stamp, state);
    }),
  );
}

/** Changes with every file that is edited, added or removed. */
function stateOf(sources: string[]): string {
  let count = 0;
  let newest = 0;
  const look = (path: string) => {
    const { mtimeMs, isDirectory } = statOf(path);
    newest = Math.max(newest, mtimeMs);
    count++;
    if (isDirectory) for (const name of readdirSync(path)) look(join(path, name));
  };
  for (const source of sources) look(join(root, source));
  return `${count} ${newest}`;
}

function statOf(path: string) {
  const stats = statSync(path);
  return { mtimeMs: stats.mtimeMs, isDirectory: stats.isDirectory() };
}

if (import.meta.main) await buildPages();
