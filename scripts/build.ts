import { createHash } from "node:crypto";
import { globSync, readdirSync, statSync } from "node:fs";
import { mkdir, readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { build as bundle } from "esbuild";
import sharp from "sharp";
import { build, mergeConfig, type InlineConfig } from "vite";
import { buildComponentTypes } from "./component-types.ts";

const root = fileURLToPath(new URL("..", import.meta.url));

const LOGO = "renderer/shell/kit/controls/logo.svg";

/** Shows warnings, but no timings: a slow computer would fill the terminal in which the sign-in code appears. */
const buildPage = (config: InlineConfig) =>
  build(
    mergeConfig(
      { logLevel: "warn", build: { rolldownOptions: { checks: { bundlerTimings: false } } } },
      config,
    ),
  );

/** What is built, and from which files. */
interface Output {
  name: string;
  sources: string[];
  build(): Promise<unknown>;
}

const OUTPUTS: Output[] = [
  {
    name: "pages",
    sources: ["renderer", "src/shared", "package-lock.json"],
    build: () => buildPage({ configFile: join(root, "renderer/vite.config.ts") }),
  },
  {
    name: "stage",
    sources: ["stage", "src/shared", "package-lock.json"],
    async build() {
      // In this order: the first empties the folder that both share.
      for (const config of ["stage/vite.config.ts", "stage/matting/vite.config.ts"]) {
        await buildPage({ configFile: join(root, config) });
      }
    },
  },
  {
    name: "component-types",
    sources: ["scripts/component-types.ts", "stage/engine", "src/shared", "package-lock.json"],
    build: () => buildComponentTypes(join(root, "build/component-types")),
  },
  {
    name: "icon",
    sources: [LOGO],
    build: () => sharp(join(root, LOGO), { density: 600 }).resize(128).toFile(join(root, "build/icon.png")),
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

/** The pages that tests and benchmarks open beside the app's own: each shows one part of it alone. */
const FIXTURES: Output = {
  name: "fixtures",
  sources: ["renderer", "src/shared", "package-lock.json"],
  build() {
    const folder = join(root, "renderer");
    const modules = globSync(["**/*.fixture.tsx", "shell/kit/gallery/gallery.tsx"], { cwd: folder });
    return buildPage({
      configFile: join(folder, "vite.config.ts"),
      build: {
        outDir: join(root, "build/fixtures"),
        minify: false,
        cssCodeSplit: false,
        reportCompressedSize: false,
        chunkSizeWarningLimit: Infinity,
        rolldownOptions: {
          input: Object.fromEntries(modules.map((file) => [file.replaceAll("\\", "/"), join(folder, file)])),
          output: { entryFileNames: "[name].js", assetFileNames: "[name][extname]" },
        },
      },
    });
  },
};

/** Builds the pages whose sources have changed since their last build. */
export async function buildPages({ fixtures = false } = {}): Promise<void> {
  const stale = [];
  for (const output of fixtures ? [...OUTPUTS, FIXTURES] : OUTPUTS) {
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

/** Changes with every file that is edited, added or removed, tests apart. In a copy elsewhere it stays the same. */
function stateOf(sources: string[]): string {
  const hash = createHash("sha256");
  const look = (path: string) => {
    if (/\.(test|bench)\.tsx?$/.test(path)) return;
    const stats = statSync(join(root, path));
    if (stats.isDirectory()) for (const name of readdirSync(join(root, path))) look(join(path, name));
    else hash.update(`${path} ${stats.mtimeMs}\n`);
  };
  for (const source of sources) look(source);
  return hash.digest("hex");
}

if (import.meta.main) await buildPages();
