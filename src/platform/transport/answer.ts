import type { IncomingMessage, ServerResponse } from "node:http";
import { Readable } from "node:stream";
import { pipeline } from "node:stream/promises";

/**
 * Browsers open six connections to a host, and a media element that has read enough for now keeps its own. So it
 * gets an answer that the browser takes in as a whole, and asks for the rest when it needs it.
 */
const MEDIA_PIECE_BYTES = 512 * 1024;

/** Has a handler of web requests answer a request of the server. `address` is in the app's own form. */
export async function answer(
  request: IncomingMessage,
  response: ServerResponse,
  address: string,
  handler: (request: Request) => Response | Promise<Response>,
): Promise<void> {
  const asker = new AbortController();
  response.once("close", () => asker.abort());
  try {
    const result = await handler(webRequest(request, address, asker.signal));
    if (asker.signal.aborted) return await result.body?.cancel();
    response.writeHead(result.status, headersOf(result, address));
    if (result.body && request.method !== "HEAD") {
      await pipeline(Readable.fromWeb(result.body as import("node:stream/web").ReadableStream), response);
    } else {
      await result.body?.cancel();
      response.end();
    }
  } catch (error) {
    if (asker.signal.aborted) return;
    console.error(`[transport] ${address} couldn't be answered`, error);
    if (response.headersSent) response.destroy();
    else response.writeHead(500).end();
  }
}

function webRequest(request: IncomingMessage, address: string, signal: AbortSignal): Request {
  const headers = new Headers();
  for (let index = 0; index < request.rawHeaders.length; index += 2) {
    headers.append(request.rawHeaders[index]!, request.rawHeaders[index + 1]!);
  }
  const toTheEnd = /^bytes=(\d+)-$/.exec(request.headers.range ?? "");
  if (toTheEnd && /^(audio|video)$/.test(String(request.headers["sec-fetch-dest"]))) {
    const start = Number(toTheEnd[1]);
    headers.set("range", `bytes=${start}-${start + MEDIA_PIECE_BYTES - 1}`);
  }
  const { method = "GET" } = request;
  const body = /^(GET|HEAD)$/.test(method) ? null : (Readable.toWeb(request) as ReadableStream);
  return new Request(address, { method, headers, body, signal, duplex: "half" } as RequestInit);
}

function headersOf(result: Response, address: string): Record<string, string> {
  return {
    // Stage frames have no origin, and app pages read media from another host.
    "access-control-allow-origin": "*",
    // Closes what a content policy leaves open to a component: WebRTC, preconnects, frames and navigations.
    "connection-allowlist": "(response-origin); webrtc=block",
    // A worker or a page that is made of a workspace's file has its own answer's policy, and not the stage's.
    ...(!address.startsWith("qx-stage:") && {
      "content-security-policy": "default-src 'none'; sandbox; frame-ancestors 'none'",
    }),
    ...Object.fromEntries(result.headers),
  };
}
