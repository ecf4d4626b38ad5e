import { spawn } from "node:child_process";
import { mkdirSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { ID, StageSite, type PreviewPage } from "../../../../stage/testing/stage-site.ts";
import type { App, Size } from "../../../platform/contract.ts";
import { createImages } from "../../../platform/os/images.ts";
import type { RenderStatus } from "../../../shared/render/status.ts";
import type { VideoManifest } from "../../../shared/schema/browser.ts";
import { appState, Workspace, writeJson } from "../../workspace/index.ts";
import { onRenderStatus, renderVideo, startRendering } from "../index.ts";

/** A workspace whose videos can be rendered, with the built stage page in real browsers. */
export class RenderSite implements AsyncDisposable {
  readonly workspace: Workspace;
  readonly #stage: StageSite;

  private constructor(stage: StageSite, workspace: Workspace) {
    this.#stage = stage;
    this.workspace = workspace;
  }

  static async open(): Promise<RenderSite> {
    const stage = await StageSite.open();
    const root = stage.file(".");
    mkdirSync(join(root, ".ostrel"));
    writeJson(join(root, ".ostrel/workspace.json"), {
      id: ID,
      name: "Test",
      formatVersion: 1,
      createdAt: "",
    });
    appState.open(stage.folder);
    startRendering({
      app: { path: () => tmpdir(), spawn } as unknown as App,
      hiddenPages: { open: (options) => stage.page(options) },
      images: createImages(),
    });
    return new RenderSite(stage, Workspace.open(root));
  }

  file(path: string): string {
    return this.#stage.file(path);
  }

  /** Components stand in the folder of the video, so that clips name them by their file alone. */
  async write(manifest: VideoManifest, components: Record<string, string> = {}): Promise<void> {
    const folder = `videos/${manifest.slug}`;
    for (const [name, source] of Object.entries(components))
      await this.#stage.write(`${folder}/${name}`, source);
    await this.#stage.write(`${folder}/video.json`, JSON.stringify(manifest));
  }

  /** Exports a video in its first format and answers all statuses, the last one included. */
  async export(slug: string, outputPath: string): Promise<RenderStatus[]> {
    const statuses: RenderStatus[] = [];
    const stop = onRenderStatus((status) => statuses.push(status));
    await renderVideo({ workspace: this.workspace, slug, formatId: "", outputPath });
    stop();
    return statuses;
  }

  /** A stage as the editor frames it. */
  preview(size: Size): Promise<PreviewPage> {
    return this.#stage.preview(size);
  }

  async [Symbol.asyncDispose](): Promise<void> {
    this.workspace.close();
    await this.#stage[Symbol.asyncDispose]();
  }
}
