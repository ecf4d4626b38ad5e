import { openAsBlob } from "node:fs";
import { basename } from "node:path";
import { fieldsOf } from "../../shared/base/objects.ts";
import { isMedia } from "../render/ffmpeg/index.ts";
import { accountKey } from "./account.ts";
import { serviceEndpoint } from "./address.ts";
import { serviceFetch } from "./requests.ts";

/** Where and how the service wants a file. Only a plan for hosted storage has more than its `mode`. */
export interface UploadPlan {
  mode: string;
  uploadUrl?: string;
  headers?: Record<string, string>;
  /** Where the speech service reads the file. */
  sourceUrl?: string;
  /** Where a video model reads the file. */
  readUrl?: string;
  /** The stored file's name, to delete it by. */
  path?: string;
}

const PLAN_TIMEOUT_MS = 30_000;

/** Asks for an upload plan. `failure` is the error's text when the service gives neither a plan nor a reason. */
export async function requestUploadPlan(
  pathname: string,
  body: object,
  failure: string,
): Promise<UploadPlan> {
  const response = await serviceFetch(serviceEndpoint(pathname), {
    method: "POST",
    headers: { authorization: `Bearer ${accountKey()}`, "content-type": "application/json" },
    body: JSON.stringify(body),
    signal: AbortSignal.timeout(PLAN_TIMEOUT_MS),
  });
  const answer = fieldsOf(await response.json().catch(() => null));
  if (response.ok && answer.mode) return answer as unknown as UploadPlan;
  const { message } = fieldsOf(answer.error);
  throw new Error(typeof message === "string" && message ? message : failure);
}

/**
 * Opens a file to send it away. Only pictures, sound and footage leave the computer: a link of such a name may lead to
 * any file.
 */
export async function openMedia(file: string): Promise<Blob> {
  if (await isMedia(file)) return openAsBlob(file);
  throw new Error(`${basename(file)} isn't a picture, sound or footage, so it wasn't uploaded.`);
}

/** Streams a file to hosted storage, without the account's key. Returns whether it arrived. */
export async function putFile(
  plan: UploadPlan,
  file: string,
  contentType: string,
  signal?: AbortSignal,
): Promise<boolean> {
  const headers = new Headers(plan.headers);
  headers.set("content-type", contentType);
  headers.set("x-upsert", "false");
  const body = await openMedia(file);
  try {
    // While it may follow a redirect, `fetch` keeps every byte that it sends.
    const response = await fetch(plan.uploadUrl!, {
      method: "PUT",
      headers,
      body,
      redirect: "error",
      signal,
    });
    await response.body?.cancel();
    return response.ok;
  } catch {
    signal?.throwIfAborted();
    return false;
  }
}
