/*
 * Runs model downloads against a local HTTP server whose routes redirect, send wrong bytes, stall
 * or break off. Each download test gets its own temporary folder, while the server and its request
 * counter are shared. What counts is the file left behind, the number of requests and the error
 * text.
 */
import { createHash, randomBytes } from "node:crypto";
import { once } from "node:events";
import fs from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import os from "node:os";
import path from "node:path";
import { afterAll, expect, onTestFinished, test } from "vitest";
import { mattingModel, ModelFiles } from "./models.ts";

// For 4096 × 2160, modnet scales by 512/2160 to about 971 × 512, and 971 rounds to 960, a multiple
// of 32. For 1366 wide, bgmv2 rounds 341.5 steps of 4 up, giving 1368, wider than the footage.
test.each([
  [1920, 1080, "896 512", "1920 1080"],
  [1080, 1920, "512 896", "1080 1920"],
  [4096, 2160, "960 512", "1920 1012"],
  [1366, 768, "896 512", "1368 768"],
  [640, 480, "672 512", "640 480"],
])("the input sizes for %i × %i", (width, height, ...sizes) => {
  const sizeFor = (id: string) => Object.values(mattingModel(id).inputSize(width, height)).join(" ");
  expect([sizeFor("modnet"), sizeFor("bgmv2")]).toEqual(sizes);
});

const NETWORK = randomBytes(300_000);
let requests = 0;
const server = createServer(({ url }, response) => {
  requests++;
  if (url === "/moved") response.writeHead(302, { location: "/right" }).end();
  else if (url === "/right") response.end(NETWORK);
  else if (url === "/wrong") response.end(NETWORK.toReversed());
  else if (url === "/endless") response.write(Buffer.concat([NETWORK, NETWORK]));
  else if (url === "/stalls") response.write(NETWORK.subarray(0, 1000));
  else if (url === "/torn") response.write(NETWORK.subarray(0, 1000), () => response.destroy());
  else if (url === "/refuses") response.destroy();
  else response.writeHead(404).end();
}).listen(0, "127.0.0.1");
await once(server, "listening");
afterAll(() => void server.close().closeAllConnections());

/**
 * Size and digest describe NETWORK whatever the route, so "/wrong", with its reversed bytes, has
 * the right length and fails on the digest alone.
 */
const modelAt = (route: string) => ({
  ...mattingModel("modnet"),
  url: `http://127.0.0.1:${(server.address() as AddressInfo).port}${route}`,
  sha256: createHash("sha256").update(NETWORK).digest("hex"),
  bytes: NETWORK.length,
});

function modelFiles(): ModelFiles {
  const userData = fs.mkdtempSync(path.join(os.tmpdir(), "ostrel-models-"));
  onTestFinished(() => fs.rmSync(userData, { recursive: true }));
  return new ModelFiles(userData);
}

test("a model is downloaded once, in place of a file of another size", async () => {
  const [files, model] = [modelFiles(), modelAt("/moved")];
  fs.mkdirSync(files.modelsDir);
  fs.writeFileSync(files.modelPath(model), "half");
  const progress: number[] = [];
  requests = 0;
  // The second call finds the first one's promise already registered and shares it.
  const [file] = await Promise.all([
    files.ensureModel(model, (one) => progress.push(one)),
    files.ensureModel(model),
  ]);
  expect(await files.ensureModel(model)).toBe(file);
  // Two requests are one download: "/moved" and the "/right" it redirects to.
  expect([requests, progress.at(-1), fs.readFileSync(file).equals(NETWORK)]).toEqual([2, 1, true]);
  expect(fs.readdirSync(files.modelsDir)).toEqual([`modnet-${model.sha256.slice(0, 12)}.onnx`]);
});

const MISMATCH = "The downloaded portrait model didn't match its checksum, so it wasn't used. Try again.";
/**
 * Ends at the open bracket because the system's error text follows; `toThrow` matches a substring.
 */
const OFFLINE = "Couldn't download the portrait model. Check your internet connection and try again. (";

test.each([
  ["/wrong", MISMATCH],
  ["/endless", MISMATCH],
  ["/gone", "Couldn't download the portrait model (HTTP 404)."],
  ["/refuses", OFFLINE],
  ["/torn", OFFLINE],
  ["/stalls", "Cancelled"],
])("a download from %s leaves nothing, and the next starts afresh", async (route, message) => {
  const files = modelFiles();
  const controller = new AbortController();
  // "/stalls" sends 1000 bytes and then nothing, so only this abort ends the wait.
  const onProgress = () => route === "/stalls" && controller.abort();
  await expect(files.ensureModel(modelAt(route), onProgress, controller.signal)).rejects.toThrow(message);
  expect(fs.readdirSync(files.modelsDir)).toEqual([]);
  // Has the same model id as the failed download, so it would join that one if its entry were
  // still registered.
  await files.ensureModel(modelAt("/right"));
});
