import fs from "node:fs";
import path from "node:path";
import type { Page } from "playwright-core";
import { Workspace } from "../../src/main/workspace/index.ts";
import type { Clip, VideoManifest } from "../../src/shared/schema/index.ts";
import { STAGE_IDS } from "../../src/shared/workspace/workflow.ts";
import type { Ostrel } from "../harness/index.ts";

/** A clip of the starter title card, which says its own id. */
export const card = (id: string, more: Partial<Clip> = {}) =>
  ({
    ...{ id, title: id, type: "component", component: "../../components/TitleCard.tsx" },
    ...{ props: { title: id }, durationInFrames: 90, gapBeforeFrames: 0, ...more },
  }) as Clip;

/** A video on the disk whose timeline is open for edits. */
export class StudioVideo {
  readonly root: string;
  readonly #file: string;

  constructor(app: Ostrel, tracks: VideoManifest["tracks"], folder = "Films") {
    this.root = app.folder(folder);
    const workspace = Workspace.init(this.root, { withStarter: true });
    const { slug } = workspace.createVideo({ title: "Harbour", description: "A walk" });
    for (const stage of STAGE_IDS.slice(0, -1)) workspace.db.approve(slug, stage);
    workspace.close();
    this.#file = path.join(this.root, "videos", slug, "video.json");
    this.write({ tracks });
  }

  get manifest(): VideoManifest {
    return JSON.parse(fs.readFileSync(this.#file, "utf8"));
  }

  /** As another program does. */
  write(changes: Partial<VideoManifest>): void {
    fs.writeFileSync(this.#file, JSON.stringify({ ...this.manifest, ...changes }, null, 2));
  }

  component(name: string, source: string): void {
    fs.writeFileSync(path.join(this.root, "components", `${name}.tsx`), source);
  }

  titles(): string[] {
    return this.manifest.tracks.flatMap(({ clips }) => clips.map(({ title }) => title));
  }

  /** Resolves once the video can be played: until its picture is there, the stage hears no command. */
  async open(page: Page): Promise<void> {
    const before = await page.$("iframe[title=Stage]");
    await page.evaluate((folder) => window.api.workspace.open(folder), this.root);
    await before?.waitForElementState("hidden");
    await page.getByRole("button", { name: "Play" }).waitFor();
    await page.getByText(/^(Preparing|Updating) preview…$/).waitFor({ state: "detached" });
  }
}

/** On the timeline, by its title. */
export const selectClip = (page: Page, title: string) =>
  page.getByRole("button", { name: title, exact: true }).click();

/** The colour in the middle of the stage, as "r,g,b". */
export async function stageColour(page: Page): Promise<string> {
  const stage = page.locator("iframe[title=Stage]");
  const png = await stage.screenshot();
  const sharp = (await import("sharp")).default;
  const { info, data } = await sharp(png).removeAlpha().raw().toBuffer({ resolveWithObject: true });
  const middle = (Math.floor(info.height / 2) * info.width + Math.floor(info.width / 2)) * info.channels;
  return [...data.subarray(middle, middle + 3)].join();
}
