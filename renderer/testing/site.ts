import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { extname } from "node:path";
import { hostName } from "../../src/shared/addresses.ts";
import type { BuiltPage } from "./built.ts";

const TYPES: Record<string, string> = {
  ".html": "text/html",
  ".js": "text/javascript",
  ".css": "text/css",
  ".woff2": "font/woff2",
  ".png": "image/png",
  ".jpg": "image/jpeg",
  ".svg": "image/svg+xml",
  ".mp4": "video/mp4",
  ".webm": "video/webm",
  ".wav": "audio/wav",
  ".mp3": "audio/mpeg",
};

interface Content {
  pages: BuiltPage;
  /** Workspace files by path; every workspace has the same. */
  files?: Record<string, Uint8Array>;
  stage?: BuiltPage;
}

export interface Site {
  port: number;
  /** Returns the address of the page. Pages and media stand on hosts of their own, as in the app. */
  add(content: Content): string;
  close(): void;
}

export async function serve(): Promise<Site> {
  const contents: Content[] = [];
  const server = createServer((request, response) => {
    const [, kind, number] =
      /^(app|media|thumbnails|stage-\d+)-t(\d+)\.localhost$/.exec(request.headers.host ?? "") ?? [];
    const path = decodeURIComponent(new URL(request.url ?? "/", "http://site").pathname).slice(1);
    const file = contents[Number(number)] && find(contents[Number(number)]!, kind!, path);
    if (file === undefined) response.writeHead(404).end();
    else send(request, response, extname(path), Buffer.from(file));
  });
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  return {
    port: (server.address() as AddressInfo).port,
    add: (content) => `http://${hostName("app", `t${contents.push(content) - 1}`)}/index.html`,
    close: () => {
      server.closeAllConnections();
      server.close();
    },
  };
}

function find({ pages, files, stage }: Content, kind: string, path: string) {
  const workspacePath = path.replace(/^~qx-media(?:\.\d+)?\/[^/]+\//, "");
  if (kind === "media" || workspacePath !== path) return files?.[workspacePath];
  return kind === "app" ? pages(path) : stage?.(path === "stage.html" ? "index.html" : path);
}

/** Players ask for parts: without them a video can't be sought. */
function send(request: IncomingMessage, response: ServerResponse, extension: string, body: Buffer) {
  const headers = {
    "content-type": TYPES[extension] ?? "application/octet-stream",
    "access-control-allow-origin": "*",
    "accept-ranges": "bytes",
  };
  const [, from, to] = /^bytes=(\d+)-(\d*)$/.exec(request.headers.range ?? "") ?? [];
  if (from === undefined) {
    response.writeHead(200, { ...headers, "content-length": body.length }).end(body);
    return;
  }
  const first = Number(from);
  const last = to ? Math.min(Number(to), body.length - 1) : body.length - 1;
  const part = body.subarray(first, last + 1);
  response
    .writeHead(206, {
      ...headers,
      "content-length": part.length,
      "content-range": `bytes ${first}-${last}/${body.length}`,
    })
    .end(part);
}
