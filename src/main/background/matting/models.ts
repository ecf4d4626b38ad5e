/** The networks that find the person, and their files, which are downloaded on first use. */
import { createHash } from "node:crypto";
import fs from "node:fs";
import path from "node:path";
import { pipeline } from "node:stream/promises";
import type { Size } from "../../../platform/contract.ts";
import { errorText } from "../../../shared/base/errors.ts";
import type { MattingConfig } from "../../../shared/matting-protocol.ts";
import { cancelled } from "../cancellation.ts";
import { removeQuietly } from "../video-io/index.ts";

export interface MattingModel {
  /** Stored in effects, and part of cache keys and of the file's name. */
  id: string;
  name: string;
  summary: string;
  /** Raised when the model's mattes change, so that cached ones are no longer used. */
  version: number;
  url: string;
  sha256: string;
  bytes: number;
  /** Of the weights, as an SPDX identifier. */
  licence: string;
  /** Whether the network also takes a plate: a photo of the empty room from the same camera position. */
  needsPlate: boolean;
  /** The size at which footage of this size is fed to the network. */
  inputSize(width: number, height: number): Size;
  config: Omit<MattingConfig, "modelId">;
}

const roundTo = (step: number, value: number) => Math.max(step, Math.round(value / step) * step);

const scaled = (width: number, height: number, scale: number, step: number): Size => ({
  width: roundTo(step, width * scale),
  height: roundTo(step, height * scale),
});

export const MATTING_MODELS: readonly MattingModel[] = [
  {
    id: "modnet",
    name: "Portrait",
    summary: "Finds the presenter on their own. Works with any recording.",
    version: 1,
    url: "https://huggingface.co/Xenova/modnet/resolve/fa2fa546052fba4c08921230a26cc69a333fca12/onnx/model.onnx",
    sha256: "07c308cf0fc7e6e8b2065a12ed7fc07e1de8febb7dc7839d7b7f15dd66584df9",
    bytes: 25_888_640,
    licence: "Apache-2.0",
    needsPlate: false,
    // The short side that it was trained at: with more it loses sight of the whole person.
    inputSize: (width, height) => scaled(width, height, 512 / Math.min(width, height), 32),
    config: {
      providers: ["webgpu", "wasm"],
      imageInput: "input",
      output: "output",
      mean: [0.5, 0.5, 0.5],
      std: [0.5, 0.5, 0.5],
      mirror: true,
    },
  },
  {
    id: "bgmv2",
    name: "Clean background photo",
    summary: "Compares each frame with a photo of the empty room. Sharpest on a locked-off camera.",
    version: 1,
    url: "https://github.com/PeterL1n/BackgroundMattingV2/releases/download/v1.0.0/onnx_mobilenetv2_hd.onnx",
    sha256: "6d6c3fbecbc330d070c3d89c7542ef476f849e7d5e7e8c914f85ba5730d744dd",
    bytes: 20_007_646,
    licence: "MIT",
    needsPlate: true,
    inputSize: (width, height) => scaled(width, height, Math.min(1, 1920 / Math.max(width, height)), 4),
    config: {
      // One of its convolutions can't be dispatched on WebGPU.
      providers: ["wasm"],
      imageInput: "src",
      plateInput: "bgr",
      output: "pha",
      mean: [0, 0, 0],
      std: [1, 1, 1],
      mirror: false,
    },
  },
];

export function mattingModel(id: string): MattingModel {
  const model = MATTING_MODELS.find((known) => known.id === id);
  if (!model) throw new Error(`Unknown matting model "${id}".`);
  return model;
}

/** The downloaded models in the user-data folder. */
export class ModelFiles {
  readonly modelsDir: string;
  readonly #downloads = new Map<string, Promise<string>>();

  constructor(userData: string) {
    this.modelsDir = path.join(userData, "models");
  }

  modelPath({ id, sha256 }: MattingModel): string {
    return path.join(this.modelsDir, `${id}-${sha256.slice(0, 12)}.onnx`);
  }

  /** Goes by the size alone: the digest was checked when the file was downloaded. */
  isInstalled(model: MattingModel): boolean {
    try {
      return fs.statSync(this.modelPath(model)).size === model.bytes;
    } catch {
      return false;
    }
  }

  /** Returns the model's file. A caller that meets a running download shares it, without progress or signal. */
  async ensureModel(model: MattingModel, onProgress?: (fraction: number) => void, signal?: AbortSignal) {
    if (this.isInstalled(model)) return this.modelPath(model);
    let running = this.#downloads.get(model.id);
    if (!running) {
      running = this.#download(model, onProgress, signal).finally(() => this.#downloads.delete(model.id));
      this.#downloads.set(model.id, running);
    }
    return running;
  }

  async #download(model: MattingModel, onProgress?: (fraction: number) => void, signal?: AbortSignal) {
    const file = this.modelPath(model);
    const temporary = `${file}.${process.pid}.download`;
    const digest = createHash("sha256");
    let received = 0;
    async function* counted() {
      for await (const chunk of modelChunks(model, signal)) {
        digest.update(chunk);
        received += chunk.length;
        yield chunk;
        onProgress?.(Math.min(1, received / model.bytes));
        if (received > model.bytes) return; // It can only be the wrong file, and might never end.
      }
    }
    fs.mkdirSync(this.modelsDir, { recursive: true });
    try {
      // Opened here, so that no failure can come before the file exists and leave it behind.
      await pipeline(counted, fs.createWriteStream("", { fd: fs.openSync(temporary, "w") }));
      if (received !== model.bytes || digest.digest("hex") !== model.sha256) {
        const name = model.name.toLowerCase();
        throw new Error(
          `The downloaded ${name} model didn't match its checksum, so it wasn't used. Try again.`,
        );
      }
      fs.renameSync(temporary, file);
      return file;
    } catch (error) {
      removeQuietly(temporary);
      throw signal?.aborted ? cancelled() : error;
    }
  }
}

async function* modelChunks({ name, url }: MattingModel, signal?: AbortSignal): AsyncGenerator<Uint8Array> {
  const failed = `Couldn't download the ${name.toLowerCase()} model`;
  let response: Response;
  try {
    response = await fetch(url, { signal });
    if (response.ok && response.body) return yield* response.body;
  } catch (error) {
    throw new Error(`${failed}. Check your internet connection and try again. (${errorText(error)})`);
  }
  await response.body?.cancel();
  throw new Error(`${failed} (HTTP ${response.status}).`);
}
