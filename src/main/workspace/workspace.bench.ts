import fs from "node:fs";
import os from "node:os";
import path from "node:path";
import type { VideoManifest } from "../../shared/schema/index.ts";
import { Workspace } from "./workspace.ts";
import { saveStudioChangesToManifestFile } from "./documents/index.ts";

const FOLDERS = 400;
const FILES_EACH = 50;
const CLIPS = 500;

/** Prints how long a large workspace keeps the app from doing anything else. */
export async function run(): Promise<void> {
  const root = fs.mkdtempSync(path.join(os.tmpdir(), "ostrel-bench-"));
  try {
    Workspace.open(root).close();
    for (let folder = 0; folder < FOLDERS; folder += 1) {
      const images = path.join(root, `assets/images/shoot-${folder}`);
      fs.mkdirSync(images);
      for (let file = 0; file < FILES_EACH; file += 1) fs.writeFileSync(path.join(images, `${file}.png`), "");
    }
    const workspace = measure(`open a workspace of ${FOLDERS * FILES_EACH} files and watch it`, () => {
      const opened = Workspace.open(root);
      opened.watch(() => {});
      return opened;
    });
    measure("list its media", () => workspace.listAssets());
    saveTimeline(workspace);
    workspace.close();
  } finally {
    fs.rmSync(root, { recursive: true });
  }
}

function saveTimeline(workspace: Workspace): void {
  const { slug } = workspace.createVideo({ title: "Long", description: "Many clips" });
  const file = path.join(workspace.videoDir(slug), "video.json");
  const timeline = JSON.parse(fs.readFileSync(file, "utf8")) as VideoManifest;
  timeline.tracks[0]!.clips = Array.from({ length: CLIPS }, (_, number) => ({
    id: `clip-${number}`,
    title: `Clip ${number}`,
    type: "component",
    component: "../../components/TitleCard.tsx",
    props: { title: `Title ${number}`, subtitle: "Every shot is code. Every cut is data." },
    durationInFrames: 90,
    gapBeforeFrames: 0,
  }));
  const save = () => saveStudioChangesToManifestFile({ manifestPath: file, timeline });
  save();
  const result = measure(`save a manifest of ${CLIPS} clips`, save);
  if (!result.ok) throw new Error(result.errors.join("\n"));
}

function measure<Result>(what: string, work: () => Result): Result {
  const start = performance.now();
  const result = work();
  console.log(`${what}: ${(performance.now() - start).toFixed(1)} ms`);
  return result;
}
