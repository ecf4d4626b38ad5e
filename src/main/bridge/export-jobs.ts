import { randomUUID } from "node:crypto";
import fs from "node:fs";
import path from "node:path";
import { errorText } from "../../shared/base/errors.ts";
import { Listeners } from "../../shared/base/listeners.ts";
import type { RenderStatus } from "../../shared/render/status.ts";
import type * as render from "../render/index.ts";
import type { Workspace } from "../workspace/index.ts";
import { AgentFailure } from "./failure.ts";

export interface ExportJob {
  id: string;
  kind: "export";
  video: string;
  format: string;
  /** Absolute path of the MP4. */
  output: string;
  state: "running" | "done" | "error" | "cancelled";
  /** From 0 to 1. */
  progress: number;
  startedAt: string;
  /** The latest progress text, or why it failed. */
  message?: string;
  finishedAt?: string;
}

export type RenderService = Pick<
  typeof render,
  "renderInProgress" | "renderVideo" | "cancelRender" | "onRenderStatus"
>;

/** Every export that agents have started since the app did. At most one runs. Callers only ever get copies. */
export class ExportJobs {
  readonly #render: RenderService;
  readonly #jobs = new Map<string, ExportJob>();
  readonly #changes = new Listeners();

  constructor(service: RenderService) {
    this.#render = service;
  }

  /** Resolves with the export's first status. Nothing waits between the busy test and taking the slot. */
  async startExport(workspace: Workspace, video: string, format: string, output: string): Promise<ExportJob> {
    if (this.#render.renderInProgress()) {
      const hint = "Wait for it (`ostrel jobs wait <id>`), then try again.";
      throw new AgentFailure("BUSY", "An export is already running.", hint);
    }
    fs.mkdirSync(path.dirname(output), { recursive: true });
    const job: ExportJob = {
      id: randomUUID().slice(0, 8),
      kind: "export",
      video,
      format,
      output,
      state: "running",
      progress: 0,
      startedAt: new Date().toISOString(),
    };
    this.#jobs.set(job.id, job);
    const started = this.#nextChange();
    void this.#run(job, workspace);
    await started;
    return { ...job };
  }

  jobStatus(id: string): ExportJob {
    const job = this.#jobs.get(id);
    if (!job) throw new AgentFailure("NOT_FOUND", `No job ${id}.`, "Jobs last until Ostrel quits.");
    return { ...job };
  }

  /** Returns the job as it was: it is cancelled only once the export has reported its end. */
  cancelJob(id: string): ExportJob {
    const job = this.jobStatus(id);
    if (job.state === "running") this.#render.cancelRender();
    return job;
  }

  /** Reports each new whole percent, and resolves with the job that is done or cancelled. */
  async waitForJob(
    id: string,
    progress: (progress: { message: string; done: number; total: number }) => void,
  ): Promise<ExportJob> {
    for (let reported: number | undefined; ; await this.#nextChange()) {
      const job = this.jobStatus(id);
      if (job.state === "error") {
        throw new AgentFailure("FAILED", job.message || "The export failed.", undefined, job);
      }
      if (job.state !== "running") return job;
      const done = Math.floor(job.progress * 100);
      if (done !== reported) progress({ message: job.message || "Exporting", done, total: 100 });
      reported = done;
    }
  }

  async #run(job: ExportJob, workspace: Workspace): Promise<void> {
    const unsubscribe = this.#render.onRenderStatus((status) => this.#follow(job, status));
    let message = "The export ended without a result.";
    try {
      await this.#render.renderVideo({
        workspace,
        slug: job.video,
        formatId: job.format,
        outputPath: job.output,
      });
    } catch (error) {
      message = errorText(error);
    }
    unsubscribe();
    this.#update(job, { state: "error", message }); // Unless a status has ended it.
  }

  #follow(job: ExportJob, status: RenderStatus): void {
    if (status.state === "idle") return this.#update(job, { state: "cancelled" });
    if (status.video !== job.video) return;
    if (status.state === "done")
      this.#update(job, { state: "done", progress: 1, output: status.outputs[0]! });
    else if (status.state === "error") this.#update(job, { state: "error", message: status.message });
    else this.#update(job, { progress: status.progress, message: status.message });
  }

  /** A finished job never changes again. */
  #update(job: ExportJob, change: Partial<ExportJob>): void {
    if (job.state !== "running") return;
    Object.assign(job, change, change.state && { finishedAt: new Date().toISOString() });
    this.#changes.emit();
  }

  #nextChange(): Promise<void> {
    return new Promise((resolve) => {
      const unsubscribe = this.#changes.subscribe(() => {
        unsubscribe();
        resolve();
      });
    });
  }
}
