import { execFileSync } from "node:child_process";
import fs from "node:fs";
import os from "node:os";
import path from "node:path";
import { createHiddenPages } from "../../../platform/chromium/hidden-pages.ts";
import type { HiddenPage, HiddenPages } from "../../../platform/contract.ts";
import { createImages } from "../../../platform/os/images.ts";
import { startTransport } from "../../../platform/transport/index.ts";
import { registerProtocols } from "../../protocols/index.ts";
import { Engine, type EngineNeeds } from "../engine/engine.ts";
import { Backgrounds } from "../manager.ts";
import { JobQueue } from "../queue.ts";
import { installTestNetworks } from "./networks.ts";

const BUILT_STAGE = path.join(import.meta.dirname, "../../../../build/stage");

/** Background work without the app around it: a workspace's folder, the test networks, and the real matting page. */
export async function openBackgroundSite({
  stageRoot = BUILT_STAGE,
  createPool,
}: { stageRoot?: string } & Pick<EngineNeeds, "createPool"> = {}) {
  const opened = new AsyncDisposableStack();
  const userData = fs.mkdtempSync(path.join(os.tmpdir(), "ostrel-backgrounds-"));
  opened.defer(() => fs.rmSync(userData, { recursive: true }));
  const root = path.join(userData, "workspace");
  fs.mkdirSync(root);
  installTestNetworks(userData);

  const transport = opened.use(await startTransport({ profileDir: userData, pages: stageRoot }));
  registerProtocols(transport.schemes, { stageRoot, workspaceById: () => undefined });
  const browsers = opened.use(createHiddenPages(transport));
  /** Every matting page so far. */
  const pages: HiddenPage[] = [];
  const hiddenPages: HiddenPages = {
    open: async (options) => pages[pages.push(await browsers.open(options)) - 1]!,
  };
  const engine = new Engine({ hiddenPages, images: createImages(), userData, createPool });
  const backgrounds = new Backgrounds(engine, new JobQueue());
  opened.defer(() => backgrounds.shutdown());
  return {
    ...{ root, engine, backgrounds, transport, hiddenPages, pages },
    file: (rel: string) => path.join(root, rel),
    /** This site's browsers and their helpers. Each browser leads a process group. */
    browserProcesses: () => processesOf(`${transport.resolverRules},`),
    /** The files in the cache, from its folder down. */
    cached: () => fs.globSync("**/*.*", { cwd: path.join(root, ".ostrel/cache/background") }).sort(),
    [Symbol.asyncDispose]: () => opened.disposeAsync(),
  };
}

export type BackgroundSite = Awaited<ReturnType<typeof openBackgroundSite>>;

/** The processes in the groups of those whose command line holds a text. */
function processesOf(text: string): { group: number; bytes: number }[] {
  const lines = execFileSync("ps", ["-A", "-ww", "-o", "pgid=,rss=,args="], {
    encoding: "utf8",
    maxBuffer: 1e8,
  });
  const all = lines.split("\n").map((line) => {
    const [group, kilobytes] = line.trim().split(/\s+/, 2).map(Number);
    return { group: group!, bytes: kilobytes! * 1024, marked: line.includes(text) };
  });
  return all.filter(({ group }) => all.some((other) => other.marked && other.group === group));
}
