import { basename, join } from "node:path";
import { fileURLToPath } from "node:url";
import { build } from "vite";

/** Files by their path in the site. */
export type BuiltPage = Map<string, string | Uint8Array>;

const root = fileURLToPath(new URL("..", import.meta.url));
const builds = new Map<string, Promise<BuiltPage>>();

/**
 * Builds the app's page, or one that shows a single module. It stays in memory: test files run side by side, and
 * each of them wants what the sources say now.
 */
export function buildPage(module?: string): Promise<BuiltPage> {
  const entry = module ?? "index.html";
  const known = builds.get(entry);
  if (known) return known;
  const building = run(entry);
  builds.set(entry, building);
  return building;
}

/** Builds the page that is framed to run components. */
export const buildStage = (): Promise<BuiltPage> => (stage ??= bundle(join(root, "../stage"), "index.html"));
let stage: Promise<BuiltPage> | undefined;

async function run(entry: string): Promise<BuiltPage> {
  const page = await bundle(root, entry);
  if (!page.has("index.html")) page.set("index.html", pageAround(entry, [...page.keys()]));
  return page;
}

async function bundle(folder: string, entry: string): Promise<BuiltPage> {
  const result = await build({
    configFile: join(folder, "vite.config.ts"),
    logLevel: "warn",
    build: {
      write: false,
      minify: false,
      reportCompressedSize: false,
      rolldownOptions: { input: join(folder, entry) },
    },
  });
  const outputs = [result].flat().flatMap((built) => ("output" in built ? built.output : []));
  return new Map(outputs.map((file) => [file.fileName, file.type === "chunk" ? file.code : file.source]));
}

function pageAround(entry: string, files: string[]): string {
  const name = basename(entry).replace(/\.tsx?$/, "");
  const script = files.find((file) => file.endsWith(".js") && basename(file).startsWith(name));
  const styles = files.filter((file) => file.endsWith(".css"));
  return `<!doctype html><html lang="en"><head><meta charset="utf-8"><link rel="icon" href="data:,"><title>${name}</title>
${styles.map((file) => `<link rel="stylesheet" href="./${file}">`).join("\n")}
</head><body><div id="root"></div><script type="module" src="./${script}"></script></body></html>`;
}
