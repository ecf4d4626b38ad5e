import fs from "node:fs";
import { Readable } from "node:stream";
import { contentType } from "../../shared/media/content-types.ts";

const CHUNK_BYTES = 256 * 1024;

export const refuse = (status: 400 | 403 | 404 | 500, text: string): Response =>
  new Response(text, { status });

/** Answers with a file, or the part of it that the request's `Range` names, so that media can seek. */
export function serveFile(
  file: string,
  request: Request,
  extraHeaders: Record<string, string> = {},
): Response {
  const size = sizeOf(file);
  if (size === null) return refuse(404, "Not found");
  const headers = {
    "Content-Type": contentType(file),
    "Accept-Ranges": "bytes",
    // The stage's frame has no origin of its own, and loads fonts and scripts across origins.
    "Access-Control-Allow-Origin": "*",
    "Cache-Control": "no-cache",
    ...extraHeaders,
  };

  const range = size > 0 ? requestedRange(request.headers.get("Range"), size) : null;
  if (!range) {
    const body = size > 0 ? read(file, 0, size - 1, request.signal) : null;
    return new Response(body, { status: 200, headers: { "Content-Length": String(size), ...headers } });
  }
  const { start, end } = range;
  if (start > end || start >= size) {
    return new Response(null, { status: 416, headers: { "Content-Range": `bytes */${size}`, ...headers } });
  }
  return new Response(read(file, start, end, request.signal), {
    status: 206,
    headers: {
      "Content-Range": `bytes ${start}-${end}/${size}`,
      "Content-Length": String(end - start + 1),
      ...headers,
    },
  });
}

/** Null for what isn't there or is no file. */
function sizeOf(file: string): number | null {
  try {
    const stat = fs.statSync(file, { throwIfNoEntry: false });
    return stat?.isFile() ? stat.size : null;
  } catch {
    return null;
  }
}

/** The first range that the header names, both ends included; null when it names none. */
function requestedRange(header: string | null, size: number): { start: number; end: number } | null {
  const [, first, last] = /bytes=(\d*)-(\d*)/.exec(header ?? "") ?? [];
  if (first === undefined || last === undefined) return null;
  // Without a start, the number counts from the end of the file.
  if (first === "") return { start: Math.max(0, size - Number(last)), end: size - 1 };
  return { start: Number(first), end: last === "" ? size - 1 : Math.min(Number(last), size - 1) };
}

/** Reads as the asker takes it, and lets the file go when the asker does. */
function read(file: string, start: number, end: number, signal: AbortSignal): BodyInit {
  const stream = fs.createReadStream(file, { start, end, signal, highWaterMark: CHUNK_BYTES });
  return Readable.toWeb(stream) as ReadableStream<Uint8Array<ArrayBuffer>>;
}
