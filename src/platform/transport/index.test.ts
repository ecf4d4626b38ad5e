import { once } from "node:events";
import { createReadStream } from "node:fs";
import { mkdtemp, rm, stat, writeFile } from "node:fs/promises";
import http from "node:http";
import type { Socket } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { Readable } from "node:stream";
import { text } from "node:stream/consumers";
import { afterAll, beforeAll, expect, test } from "vitest";
import { keptMode } from "../../../tests/system.ts";
import { type Transport, startTransport } from "./index.ts";

let folder: string;
let transport: Transport;
const start = (profile = "profile") =>
  startTransport({ profileDir: join(folder, profile), pages: join(folder) });

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), "transport-"));
  await writeFile(join(folder, "index.html"), "app page");
  transport = await start();
});
afterAll(async () => {
  await transport[Symbol.asyncDispose]();
  await rm(folder, { recursive: true });
});

/** Asks as a browser does that follows the transport's resolver rules. */
async function ask(address: string, options: http.RequestOptions = {}, body?: string) {
  const { host, pathname, search } = new URL(address);
  const request = http.request({
    port: transport.port,
    path: pathname + search,
    ...options,
    headers: { host, ...options.headers },
  });
  request.end(body);
  const [response] = (await once(request, "response")) as [http.IncomingMessage];
  return { request, response, status: response.statusCode, headers: response.headers };
}

test("hosts keep their names at every start, known to the profile's owner only", async () => {
  await using again = await start();
  expect(again.pageOrigin).toBe(transport.pageOrigin);
  expect((await stat(join(folder, "profile", "host-key"))).mode & 0o777).toBe(keptMode(0o600));
});

test("several first starts in the same instant agree on the names", async () => {
  const starts = await Promise.all(["new", "new", "new"].map(start));
  expect(new Set(starts.map(({ pageOrigin }) => pageOrigin)).size).toBe(1);
  await Promise.all(starts.map((one) => one[Symbol.asyncDispose]()));
});

test("only the app's own hosts are answered, each for what is its own", async () => {
  transport.schemes.handle("qx-media", () => new Response("workspace file"));
  const media = transport.loadable("qx-media://1/a.txt");
  const cases = [
    [`${transport.pageOrigin}/`, 200, "app page"],
    [media, 200, "workspace file"],
    [media.replace("media-", "stage-3-"), 200, "workspace file"],
    [media.replace("media-", "app-"), 404, "Not found"],
    [`${transport.pageOrigin}/..%2f..%2fetc%2fpasswd`, 404, "Not found"],
    [`http://127.0.0.1:${transport.port}/`, 403, "Forbidden"],
    [`http://app-${"0".repeat(32)}.localhost/`, 403, "Forbidden"],
    [`${transport.pageOrigin}/~bridge/key/page`, 403, "Forbidden"],
  ] as const;
  for (const [address, status, body] of cases) {
    const { response } = await ask(address);
    expect([address, response.statusCode, await text(response)]).toEqual([address, status, body]);
  }
});

test("who hangs up on a refusal brings nothing down", async () => {
  const wanted = { connection: "upgrade", upgrade: "websocket", host: new URL(transport.pageOrigin).host };
  for (let tries = 0; tries < 5; tries++) {
    const request = http.get({ port: transport.port, path: "/~bridge/key/page", headers: wanted });
    request.on("error", () => {});
    const [socket] = (await once(request, "socket")) as [Socket];
    await once(socket, "connect");
    setImmediate(() => socket.resetAndDestroy());
    await once(socket, "close");
  }
  expect((await ask(`${transport.pageOrigin}/`)).status).toBe(200);
});

test("a scheme's handler gets the address in the app's own form, the headers and the body", async () => {
  transport.schemes.handle("qx-stage", async (request) => {
    const seen = [request.method, request.url, request.headers.get("x-qx-id"), await request.text()];
    return new Response(seen.join(" "), { status: 202, headers: { "x-answer": "yes" } });
  });
  const address = transport.loadable("qx-stage://app/matting-io/t%20k/result?a=1");
  const { response } = await ask(address, { method: "POST", headers: { "x-qx-id": "7" } }, "matte");
  expect([response.statusCode, response.headers["x-answer"]]).toEqual([202, "yes"]);
  expect(await text(response)).toBe("POST qx-stage://app/matting-io/t%20k/result?a=1 7 matte");
});

test("an answer is streamed, and ends with its asker", async () => {
  const cancelled = Promise.withResolvers<void>();
  const aborted = Promise.withResolvers<void>();
  transport.schemes.handle("qx-render", ({ signal }) => {
    signal.addEventListener("abort", () => aborted.resolve());
    const endless = new ReadableStream({
      pull: (controller) => controller.enqueue(new Uint8Array(65536)),
      cancel: () => cancelled.resolve(),
    });
    return new Response(endless);
  });
  const { request, response } = await ask(transport.loadable("qx-render://token/still.jpg"));
  await once(response, "data");
  request.destroy();
  await Promise.all([cancelled.promise, aborted.promise]);
});

test("a file that nobody waits for any more is let go", async () => {
  const closed = Promise.withResolvers<void>();
  transport.schemes.handle("qx-media", async ({ signal }) => {
    request.destroy();
    await once(signal, "abort");
    const file = createReadStream(import.meta.filename, { signal });
    file.once("close", closed.resolve);
    return new Response(Readable.toWeb(file) as ReadableStream);
  });
  const { host, pathname } = new URL(transport.loadable("qx-media://1/a.png"));
  const request = http.get({ port: transport.port, path: pathname, headers: { host } });
  request.on("error", () => undefined);
  await closed.promise;
});

test("only media elements get long answers in pieces", async () => {
  transport.schemes.handle("qx-media", (request) => new Response(request.headers.get("range")));
  const address = transport.loadable("qx-media://1/a.mp4");
  const rangeSeen = async (range: string, from: string) =>
    text((await ask(address, { headers: { range, "sec-fetch-dest": from } })).response);
  expect(await rangeSeen("bytes=1000-", "video")).toBe("bytes=1000-525287");
  expect(await rangeSeen("bytes=0-99", "video")).toBe("bytes=0-99");
  expect(await rangeSeen("bytes=1000-", "empty")).toBe("bytes=1000-");
});
