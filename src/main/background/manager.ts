import fs from "node:fs";
import { resolveBackground, type ResolvedBackground } from "../../shared/background.ts";
import { clamp } from "../../shared/base/numbers.ts";
import type {
  BackgroundPreview,
  BackgroundStatus,
  BackgroundStill,
  FootageReport,
  MattingModelInfo,
} from "../../shared/media/background-jobs.ts";
import { toRel } from "../workspace/index.ts";
import { generateBackground, savePicture, type DrawPicture, type GenerationInput } from "./ai-backgrounds.ts";
import { compositeKey, compositePath, previewPaths, pruneCache, touch } from "./cache.ts";
import { MATTING_SHARE, renderComposite, renderMatteVideo, renderOriginal } from "./engine/clips.ts";
import type { Engine } from "./engine/engine.ts";
import { frameAt } from "./engine/frames.ts";
import type { BackgroundJob, Footage, FrameRange } from "./engine/job.ts";
import { buildPlate, extractFrame, renderStill } from "./engine/stills.ts";
import { describeFootage, FootageInfos } from "./footage.ts";
import { MATTING_MODELS } from "./matting/models.ts";
import type { JobQueue, Priority, QueuedJob } from "./queue.ts";

/** Whose footage it is. */
export interface BackgroundOwner {
  root: string;
  /** The host of its media addresses. */
  workspaceId: string;
}

/** For work that runs to its end. */
const neverCancelled = () => new AbortController().signal;

/** All that can be asked about footage and its background. `src` is the footage's path in the workspace at `root`. */
export class Backgrounds {
  readonly queue: JobQueue;
  readonly #engine: Engine;
  readonly #infos = new FootageInfos();

  constructor(engine: Engine, queue: JobQueue) {
    this.#engine = engine;
    this.queue = queue;
  }

  models(): MattingModelInfo[] {
    return MATTING_MODELS.map((model) => {
      const { id, name, summary, needsPlate } = model;
      return { id, name, summary, needsPlate, installed: this.#engine.models.isInstalled(model) };
    });
  }

  /** Cancels every job. Resolves when no program, page or thread of this work is left. */
  async shutdown(): Promise<void> {
    await Promise.all([this.queue.cancelAll(), this.#engine.shutdown()]);
  }

  // ── Through the queue ─────────────────────────────────────────────────────────────────────────────────

  /** Null for a composite that nobody has asked for, or that has been pruned since. Queues nothing. */
  statusOf(root: string, src: string, effect: ResolvedBackground): BackgroundStatus | null {
    let key: string;
    try {
      key = compositeKey(root, src, effect);
    } catch {
      const error = "The footage or background picture is missing.";
      return { root, key: "", src, state: "error", progress: 0, error };
    }
    if (fs.existsSync(compositePath(root, key))) return { root, key, src, state: "ready", progress: 1 };
    const stored = this.queue.status(root, key);
    return stored?.state === "ready" ? null : stored;
  }

  /** The finished composite's file, when there is one. It counts as used. */
  readyComposite(root: string, src: string, effect: ResolvedBackground): string | null {
    try {
      const file = compositePath(root, compositeKey(root, src, effect));
      return touch(file) ? file : null;
    } catch {
      return null;
    }
  }

  /** Has a composite made that isn't there yet, without waiting for it. */
  requestComposite(
    root: string,
    src: string,
    effect: ResolvedBackground,
    priority: Priority,
  ): BackgroundStatus {
    const job = this.#compositeJob(root, src, effect);
    const { key } = job;
    if (fs.existsSync(compositePath(root, key))) return { root, key, src, state: "ready", progress: 1 };
    void this.queue.enqueue(job, priority);
    return this.queue.status(root, key)!;
  }

  /** Waits for the composite's file, ahead of all other jobs. The signal ends the wait, and not the job. */
  async ensureComposite(
    root: string,
    src: string,
    effect: ResolvedBackground,
    onStatus?: (status: BackgroundStatus) => void,
    signal = neverCancelled(),
  ): Promise<string> {
    const job = this.#compositeJob(root, src, effect);
    const file = compositePath(root, job.key);
    if (touch(file)) return file;
    const unsubscribe = this.queue.subscribe((status) => {
      if (status.root === root && status.key === job.key && !status.preview) onStatus?.(status);
    });
    await this.queue.awaitForExport(job, signal).finally(unsubscribe);
    return file;
  }

  /** Makes three clips of a short range to compare: composited, its matte, and as it was filmed. */
  async qualityPreview(
    { root, workspaceId }: BackgroundOwner,
    src: string,
    effect: ResolvedBackground,
    startSeconds: number,
    seconds: number,
  ): Promise<BackgroundPreview> {
    const { info } = await this.#footage(root, src);
    const start = frameAt(info, startSeconds);
    const range = { start, count: clamp(Math.round(seconds * info.fps), 1, info.frames - start) };
    const previewJob = this.#queuedJob(root, src, effect, range, async (job, key) => {
      const { video, matte, original } = previewPaths(root, key, start);
      if (!touch(video)) await renderComposite(this.#engine, job, video, range);
      if (!touch(matte)) await renderMatteVideo(this.#engine, job, matte, range);
      if (!touch(original)) await renderOriginal(job, original, range);
    });
    await this.queue.enqueue(previewJob, "preview");
    const { video, matte, original } = previewPaths(root, previewJob.key, start);
    const address = (file: string) => `qx-media://${workspaceId}/${encodeURI(toRel(root, file))}`;
    return {
      video: address(video),
      matte: address(matte),
      original: address(original),
      startSeconds: start / info.fps,
      seconds: range.count / info.fps,
    };
  }

  #compositeJob(root: string, src: string, effect: ResolvedBackground): QueuedJob {
    return this.#queuedJob(root, src, effect, null, async (job, key) => {
      const file = compositePath(root, key);
      if (!touch(file)) await renderComposite(this.#engine, job, file);
      pruneCache(root, new Set([file]));
    });
  }

  #queuedJob(
    root: string,
    src: string,
    effect: ResolvedBackground,
    range: FrameRange | null,
    work: (job: BackgroundJob, key: string) => Promise<void>,
  ): QueuedJob {
    const key = compositeKey(root, src, effect);
    const run: QueuedJob["run"] = async (signal, report) => {
      const footage = await this.#footage(root, src, signal);
      report({ state: "preparing", progress: 0, message: "Getting ready" });
      const onProgress: BackgroundJob["onProgress"] = ({ fraction, ...rest }) =>
        report({ state: fraction < MATTING_SHARE ? "matting" : "compositing", progress: fraction, ...rest });
      await work({ ...footage, effect, onProgress }, key);
    };
    return { root, key, src, range, run };
  }

  // ── Beside the queue. Pictures are saved with the video `slug`, and named by their path in the workspace ──

  async describeFootage(root: string, src: string): Promise<FootageReport> {
    return describeFootage(await this.#footage(root, src));
  }

  async still(
    root: string,
    src: string,
    effect: ResolvedBackground,
    seconds: number,
  ): Promise<BackgroundStill> {
    return renderStill(this.#engine, await this.#directJob(root, src, effect), seconds);
  }

  /** Saves one moment as a photo of the empty room. */
  async saveFrame(root: string, slug: string, src: string, seconds: number): Promise<string> {
    const bytes = await extractFrame(this.#engine, await this.#footage(root, src), seconds);
    return savePicture({ root, slug, src, prefix: "empty-room", bytes, ext: "png" });
  }

  /** Saves the empty room as the moving person uncovers it. No plate when too little of it was seen. */
  async plateFromFootage(root: string, slug: string, src: string) {
    const job = await this.#directJob(root, src, resolveBackground({ mode: "blur" })!);
    const { coverage, png: bytes } = await buildPlate(this.#engine, job);
    const plate =
      bytes && (await savePicture({ root, slug, src, prefix: "empty-room-from", bytes, ext: "png" }));
    return { plate, coverage };
  }

  async generateBackground(root: string, input: GenerationInput, draw: DrawPicture) {
    return generateBackground(
      this.#engine,
      await this.#directJob(root, input.src, input.effect),
      input,
      draw,
    );
  }

  async #directJob(root: string, src: string, effect: ResolvedBackground): Promise<BackgroundJob> {
    return { ...(await this.#footage(root, src)), effect, onProgress: () => undefined };
  }

  async #footage(root: string, src: string, signal = neverCancelled()): Promise<Footage> {
    return { root, src, signal, info: await this.#infos.footageInfo(root, src, signal) };
  }
}
