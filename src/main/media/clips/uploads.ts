import { readFile } from "node:fs/promises";
import type { VideoModel } from "../../../shared/media/video-models.ts";
import { extensionOf } from "../../../shared/workspace/files.ts";
import { call, putFile, requestUploadPlan, serviceUrl } from "../../service/index.ts";
import type { PreparedInput } from "./materialise.ts";

const UPLOADS = "/api/v1/uploads/video-input";
const UNPREPARED = "Couldn't prepare the video's inputs. Try again.";
/** Bytes of stills that may travel inside one request. */
const INLINE_BUDGET = 2.5 * 1024 * 1024;
const HOSTING_KEPT_MS = 10 * 60_000;

let hosting: { service: string; at: number; isAvailable: boolean } | undefined;

/** Whether the service hosts inputs; throws when that can't be told. Its answer is cached. */
export async function hostingAvailable(): Promise<boolean> {
  const service = serviceUrl();
  if (hosting?.service === service && Date.now() - hosting.at < HOSTING_KEPT_MS) return hosting.isAvailable;
  const plan = await requestUploadPlan(UPLOADS, { probe: true }, UNPREPARED);
  hosting = { service, at: Date.now(), isAvailable: plan.mode === "storage" };
  return hosting.isAvailable;
}

/** Gets one clip's inputs to its model. Disposing has the uploads deleted, without waiting for that. */
export class InputSender implements Disposable {
  #inlineBytesLeft: number;
  readonly #stored: string[] = [];

  constructor(model: VideoModel) {
    this.#inlineBytesLeft = model.caps.images === "inline" ? INLINE_BUDGET : 0;
  }

  /** Returns what stands for the input in the request: a small still's bytes, else the address of its upload. */
  async send(input: PreparedInput): Promise<Uint8Array | string> {
    const still = input.kind === "image" ? await readFile(input.file) : null;
    if (!still || still.length > this.#inlineBytesLeft) return this.upload(input);
    this.#inlineBytesLeft -= still.length;
    return still;
  }

  async upload({ file, kind, label }: PreparedInput): Promise<string> {
    const extension = kind === "image" ? "jpg" : extensionOf(file).slice(1) || "mp4";
    const contentType =
      kind === "image" ? "image/jpeg" : extension === "mov" ? "video/quicktime" : "video/mp4";
    const plan = await requestUploadPlan(UPLOADS, { extension, contentType }, UNPREPARED);
    if (plan.mode !== "storage")
      throw new Error(`${label} needs hosted storage. It works with the live Ostrel service.`);
    if (!plan.readUrl) throw new Error(UNPREPARED);
    // Before it is sent: an upload that seems to have failed may be there all the same.
    if (plan.path) this.#stored.push(plan.path);
    if (!(await putFile(plan, file, contentType)))
      throw new Error(`${label} didn't upload. Check your connection and try again.`);
    return plan.readUrl;
  }

  [Symbol.dispose](): void {
    if (this.#stored.length === 0) return;
    call(UPLOADS, { method: "DELETE", auth: true, json: { paths: this.#stored } }).catch(() => undefined);
  }
}
