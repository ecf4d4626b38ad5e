/**
 * Two tiny networks that stand in for the matting models. They have the real ones' input and output names, and matte
 * the footage of `figure.ts` exactly. Filled to the catalogue's size, they count as installed.
 */
import fs from "node:fs";
import { mattingModel, ModelFiles } from "../matting/models.ts";

/** Puts both networks where the app with this user-data folder looks for its models. */
export function installTestNetworks(userData: string): void {
  const files = new ModelFiles(userData);
  fs.mkdirSync(files.modelsDir, { recursive: true });
  for (const [id, network] of Object.entries({ modnet: portraitNetwork(), bgmv2: plateNetwork() })) {
    const model = mattingModel(id);
    // A long description, of which 5 bytes are its field number and length.
    const filling = bytes(6, Buffer.alloc(model.bytes - network.length - 5, " "));
    fs.writeFileSync(files.modelPath(model), Buffer.concat([network, filling]));
  }
}

/** Returns 2 × red − 0.5 of the pixel to the left, which shows channel order, normalising, clamping and mirroring. */
const portraitNetwork = (): Buffer =>
  network(
    step("Conv", ["input", "w", "b"], "output", list("kernel_shape", 1, 3), list("pads", 0, 1, 0, 1)),
    weights("w", [1, 3, 1, 3], [1, 0, 0, 0, 0, 0, 0, 0, 0]),
    weights("b", [1], [0.5]),
    input("input"),
    output("output", 1),
  );

/** Returns 4 × the summed difference from the plate, less 0.5 for the noise of compression. */
const plateNetwork = (): Buffer =>
  network(
    step("Sub", ["src", "bgr"], "d"),
    step("Abs", ["d"], "a"),
    step("Conv", ["a", "k", "b"], "pha", list("kernel_shape", 1, 1)),
    step("Identity", ["src"], "fgr"),
    weights("k", [1, 3, 1, 1], [4, 4, 4]),
    weights("b", [1], [-0.5]),
    ...[input("src"), input("bgr"), output("fgr", 3), output("pha", 1)],
  );

// An ONNX file is a protocol buffer: numbered fields that hold a number, or bytes with their length.
const varint = (n: number): number[] => (n < 128 ? [n] : [(n % 128) | 128, ...varint(Math.floor(n / 128))]);
const number = (field: number, n: number) => Buffer.from([...varint(field * 8), ...varint(n)]);

function bytes(field: number, ...parts: (string | Uint8Array)[]): Buffer {
  const body = Buffer.concat(parts.map((part) => (typeof part === "string" ? Buffer.from(part) : part)));
  return Buffer.concat([Buffer.from([...varint(field * 8 + 2), ...varint(body.length)]), body]);
}

const network = (...graph: Buffer[]) =>
  Buffer.concat([number(1, 8), bytes(7, ...graph, bytes(2, "g")), bytes(8, number(2, 13))]);

const step = (operator: string, from: string[], to: string, ...settings: Buffer[]) =>
  bytes(1, ...from.map((name) => bytes(1, name)), bytes(2, to), bytes(4, operator), ...settings);

const list = (name: string, ...values: number[]) =>
  bytes(5, bytes(1, name), ...values.map((value) => number(8, value)), number(20, 7));

function weights(name: string, sides: number[], values: number[]): Buffer {
  const floats = new Uint8Array(new Float32Array(values).buffer);
  return bytes(5, ...sides.map((side) => number(1, side)), number(2, 1), bytes(8, name), bytes(9, floats));
}

/** A tensor of floats: any number of pictures of any size. */
function picture(field: number, name: string, channels: number): Buffer {
  const sides = [bytes(2, "n"), number(1, channels), bytes(2, "h"), bytes(2, "w")].map((side) =>
    bytes(1, side),
  );
  return bytes(field, bytes(1, name), bytes(2, bytes(1, number(1, 1), bytes(2, ...sides))));
}

const input = (name: string) => picture(11, name, 3);
const output = (name: string, channels: number) => picture(12, name, channels);
