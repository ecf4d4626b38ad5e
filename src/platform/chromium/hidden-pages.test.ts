import { mkdtempSync, readdirSync, rmdirSync } from "node:fs";
import { createServer, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import sharp from "sharp";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { HiddenPageTimeout, type HiddenPages } from "../contract.ts";
import { createHiddenPages } from "./hidden-pages.ts";

/** A row of pixels in known colours: opaque, half see-through, and nothing. */
const PICTURE = `<!doctype html><link rel="icon" href="data:," /><style>html, body { margin: 0; font-size: 0 } div { position: absolute; top: 0; width: 10px; height: 20px }</style>
<div style="left: 0; background: rgb(200, 40, 40)"></div>
<div style="left: 10px; background: rgb(0 0 255 / 50%)"></div>
<a href="/elsewhere" target="_self">link</a><a id="new" href="/elsewhere" target="_blank">new</a>`;

let server: Server;
let asked: string[];
const temporary = mkdtempSync(join(tmpdir(), "ostrel-hidden-test-"));
let pages: HiddenPages & AsyncDisposable;
const size = { width: 30, height: 20 };
const url = "qx-test://app/page";

beforeAll(async () => {
  vi.stubEnv("TMPDIR", temporary);
  server = createServer((request, response) => {
    asked.push(`${request.headers.host}${request.url}`);
    response.setHeader("content-type", "text/html").end(PICTURE);
  }).listen(0, "127.0.0.1");
  await new Promise((resolve) => server.once("listening", resolve));
  asked = [];
  pages = createHiddenPages({
    resolverRules: `MAP *.localhost 127.0.0.1:${(server.address() as AddressInfo).port}`,
    loadable: () => "http://stage.localhost/page",
  });
});

afterAll(async () => {
  await pages[Symbol.asyncDispose]();
  await expect(pages.open({ url, size })).rejects.toThrow("The browser has closed.");
  server.close();
  vi.unstubAllEnvs();
  expect(readdirSync(temporary)).toEqual([]);
  rmdirSync(temporary);
});

const pixels = async (png: Uint8Array) => {
  const { data, info } = await sharp(png).ensureAlpha().raw().toBuffer({ resolveWithObject: true });
  expect([info.width, info.height]).toEqual([size.width, size.height]);
  return [5, 15, 25].map((x) => [...data.subarray((10 * size.width + x) * 4, (10 * size.width + x) * 4 + 4)]);
};

test("draws a page exactly, opaque or see-through", async () => {
  await using opaque = await pages.open({ url, size });
  expect(await pixels(await opaque.capture("png"))).toEqual([
    [200, 40, 40, 255],
    [127, 127, 255, 255],
    [255, 255, 255, 255],
  ]);
  const { width, height } = await sharp(await opaque.capture("png", { scale: 0.5 })).metadata();
  expect([width, height]).toEqual([15, 10]);
  await using clear = await pages.open({ url, size, transparent: true });
  expect(await pixels(await clear.capture("png"))).toEqual([
    [200, 40, 40, 255],
    [0, 0, 255, 128],
    [0, 0, 0, 0],
  ]);
});

test("runs scripts, and its content leads nowhere else", async () => {
  await using page = await pages.open({ url, size });
  expect(await page.run("Promise.resolve([innerWidth, devicePixelRatio, isSecureContext])")).toEqual([
    30,
    1,
    true,
  ]);
  await expect(page.run("(() => { throw new Error('No such clip.') })()")).rejects.toThrow(
    /^No such clip\.$/,
  );

  asked.length = 0;
  const tried = await page.run(`(async () => {
    const prevented = [];
    navigation.addEventListener("navigate", (event) => prevented.push(event.defaultPrevented));
    document.querySelector("a").click();
    document.querySelector("#new").click();
    const opened = open("/elsewhere") !== null;
    location.href = "about:blank";
    await fetch("/last");
    return { prevented, opened };
  })()`);
  expect(tried).toEqual({ prevented: [true, true], opened: false });
  expect(await page.run("location.href")).toBe("http://stage.localhost/page");
  await expect(page.run("fetch('http://127.0.0.1:9/')")).rejects.toThrow();
  expect(asked).toEqual(["stage.localhost/last"]);
});

test("a page that hangs times out, and ends without harm to another", async () => {
  const hanging = await pages.open({ url, size });
  await using other = await pages.open({ url, size });
  await expect(hanging.run("while (true);", { timeoutMs: 300 })).rejects.toThrow(HiddenPageTimeout);
  await hanging[Symbol.asyncDispose]();
  await expect(hanging.run("1")).rejects.toThrow("The browser has closed.");
  expect(await other.run("1 + 1")).toBe(2);
});

test("opening one stops when it is cancelled", async () => {
  const cancel = new AbortController();
  const opening = pages.open({ url, size, signal: cancel.signal });
  cancel.abort(new Error("Cancelled"));
  await expect(opening).rejects.toThrow("Cancelled");
});
