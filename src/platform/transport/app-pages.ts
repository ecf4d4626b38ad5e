import { createReadStream } from "node:fs";
import { stat } from "node:fs/promises";
import type { IncomingMessage, ServerResponse } from "node:http";
import { join, sep } from "node:path";
import { pipeline } from "node:stream/promises";
import { contentType } from "../../shared/media/content-types.ts";

/** Serves the built pages of the app, each file under its path, with what they may load. */
export function appPages(folder: string, hosts: { app: string; media: string[] }) {
  const headers = {
    "content-security-policy": policy(hosts),
    "cache-control": "no-cache",
    "x-content-type-options": "nosniff",
  };
  return async (request: IncomingMessage, response: ServerResponse): Promise<void> => {
    const file = fileOf(folder, request.url!);
    const found = file && (await stat(file).catch(() => undefined));
    if (!found || !found.isFile()) {
      response.writeHead(404).end("Not found");
      return;
    }
    const etag = `"${found.size}-${found.mtimeMs}"`;
    if (request.headers["if-none-match"] === etag) {
      response.writeHead(304, { ...headers, etag }).end();
      return;
    }
    response.writeHead(200, {
      ...headers,
      etag,
      "content-type": contentType(file),
      "content-length": found.size,
    });
    await pipeline(createReadStream(file), response).catch(() => {}); // the page has gone
  };
}

function fileOf(folder: string, url: string): string | undefined {
  try {
    const path = decodeURIComponent(new URL(url, "http://app").pathname);
    const file = join(folder, path === "/" ? "index.html" : path);
    return file.startsWith(join(folder, sep)) ? file : undefined;
  } catch {
    return undefined;
  }
}

function policy({ app, media }: { app: string; media: string[] }): string {
  const files = media.map((host) => `http://${host}`).join(" ");
  const pictures = `'self' data: blob: https: ${files}`;
  return [
    "default-src 'self'",
    "style-src 'self' 'unsafe-inline'",
    "font-src 'self' data:",
    `img-src ${pictures}`,
    `media-src ${pictures}`,
    `connect-src 'self' data: blob: ws://${app} ${files}`,
    // The stage frames. A policy can't say "stage-*"; the other hosts refuse to be framed.
    "frame-src http://*.localhost",
    "frame-ancestors 'none'",
    "object-src 'none'",
    "base-uri 'none'",
    "form-action 'none'",
  ].join("; ");
}
