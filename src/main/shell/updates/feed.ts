import { createHash } from "node:crypto";
import { createWriteStream } from "node:fs";
import { mkdir, rm } from "node:fs/promises";
import path from "node:path";
import { pipeline } from "node:stream/promises";
import { z } from "zod";
import { serviceFetch } from "../../service/index.ts";
import { isUpdate } from "./versions.ts";

const CHECK_TIMEOUT_MS = 30_000;
/** A download may take hours, but not stand still for so long. */
const STANDSTILL_MS = 60_000;

/** What the service publishes for one kind of system, as latest-<platform>-<architecture>.json. */
const feedSchema = z.object({
  version: z.string(),
  /** May hold HTML. */
  releaseNotes: z.union([z.string(), z.array(z.object({ note: z.string().optional() }))]).optional(),
  file: z.object({
    /** Lies beside the feed; never a path. */
    name: z.string().regex(/^\w[\w .()+-]*$/),
    size: z.int().positive(),
    /** Base64. */
    sha512: z.string(),
  }),
});
export type Feed = z.infer<typeof feedSchema>;

/** The published version when it is higher than the running one. */
export async function findUpdate(feedUrl: string, runningVersion: string): Promise<Feed | null> {
  const response = await serviceFetch(`${feedUrl}/latest-${process.platform}-${process.arch}.json`, {
    signal: AbortSignal.timeout(CHECK_TIMEOUT_MS),
    cache: "no-store",
  });
  if (response.status === 204) return null;
  if (!response.ok) throw new Error(`The feed answered ${response.status}.`);
  const feed = feedSchema.parse(await response.json());
  return isUpdate(feed.version, runningVersion) ? feed : null;
}

/** Leaves the file at `target` only when it is, byte for byte, what the feed promised. */
export async function downloadUpdateFile(
  feedUrl: string,
  { name, size, sha512 }: Feed["file"],
  target: string,
  onProgress: (percent: number) => void,
): Promise<void> {
  const standstill = new AbortController();
  const timer = setTimeout(() => standstill.abort(), STANDSTILL_MS);
  const hash = createHash("sha512");
  let received = 0;
  async function* measured(chunks: AsyncIterable<Uint8Array>) {
    for await (const chunk of chunks) {
      timer.refresh();
      received += chunk.length;
      if (received > size) break;
      hash.update(chunk);
      onProgress((received / size) * 100);
      yield chunk;
    }
  }
  try {
    const { signal } = standstill;
    const response = await serviceFetch(`${feedUrl}/${encodeURIComponent(name)}`, { signal });
    if (!response.ok || !response.body) throw new Error(`The download answered ${response.status}.`);
    await mkdir(path.dirname(target), { recursive: true });
    await pipeline(response.body, measured, createWriteStream(target));
    if (received !== size || hash.digest("base64") !== sha512)
      throw new Error(`sha512 checksum mismatch: ${received} of ${size} bytes arrived.`);
  } catch (error) {
    await rm(target, { force: true });
    throw error;
  } finally {
    clearTimeout(timer);
  }
}
