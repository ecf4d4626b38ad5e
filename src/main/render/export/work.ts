import { sweepTemporary, temporaryFolder } from "../../../platform/index.ts";
import type { Workspace } from "../../workspace/index.ts";
import { sendStatus } from "./status.ts";

export interface ExportJob {
  workspace: Workspace;
  slug: string;
  formatId: string;
  /** Ends in ".mp4". */
  outputPath: string;
}

/** One export under way: what it has opened, and how it says how far it is. Disposing leaves nothing of it. */
export class ExportWork implements AsyncDisposable {
  readonly job: ExportJob;
  readonly signal: AbortSignal;
  /** For files that only this export needs. */
  readonly folder: string;
  readonly #opened = new AsyncDisposableStack();

  private constructor(job: ExportJob, signal: AbortSignal) {
    this.job = job;
    this.signal = signal;
    this.folder = this.#opened.use(temporaryFolder("render")).path;
  }

  static async begin(job: ExportJob, signal: AbortSignal): Promise<ExportWork> {
    await sweepTemporary();
    return new ExportWork(job, signal);
  }

  /** Opens something that ends with the export, also when the export ends while it is still opening. */
  open<Opened extends AsyncDisposable>(start: () => Promise<Opened>): Promise<Opened> {
    this.signal.throwIfAborted();
    const opening = start();
    this.#opened.defer(async () => {
      const opened = await opening.catch(() => undefined);
      await opened?.[Symbol.asyncDispose]();
    });
    return opening;
  }

  /** Takes over what is already there. */
  keep(start: () => Disposable): void {
    this.signal.throwIfAborted();
    this.#opened.use(start());
  }

  report(progress: number, message: string): void {
    this.signal.throwIfAborted();
    const { slug: video, formatId: format } = this.job;
    sendStatus({ state: "rendering", video, format, progress, message });
  }

  async [Symbol.asyncDispose](): Promise<void> {
    await this.#opened.disposeAsync();
  }
}
