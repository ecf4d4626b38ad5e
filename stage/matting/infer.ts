import { Tensor, type InferenceSession } from "onnxruntime-web/webgpu";
import type { MattingConfig } from "../../src/shared/matting-protocol.ts";

/** Reused from frame to frame, by name: fresh memory of this size costs more than filling it. */
const buffers = new Map<"image" | "plate" | "matte", Float32Array<ArrayBuffer>>();

function buffer(name: "image" | "plate" | "matte", length: number): Float32Array<ArrayBuffer> {
  if (buffers.get(name)?.length !== length) buffers.set(name, new Float32Array(length));
  return buffers.get(name)!;
}

/** Returns the matte of one frame, from 0 to 1. It is valid until the next call. */
export async function inferMatte(
  session: InferenceSession,
  config: MattingConfig,
  frame: Uint8Array,
  plate: Uint8Array | null,
  width: number,
  height: number,
): Promise<Float32Array<ArrayBuffer>> {
  const area = width * height;
  const batch = config.mirror ? 2 : 1;
  const tensor = (name: "image" | "plate", bytes: Uint8Array) => {
    const values = buffer(name, batch * 3 * area);
    packTensor(bytes, width, height, config, false, values, 0);
    if (config.mirror) packTensor(bytes, width, height, config, true, values, 3 * area);
    return new Tensor("float32", values, [batch, 3, height, width]);
  };
  const values = await runNetwork(session, config, {
    [config.imageInput]: tensor("image", frame),
    ...(config.plateInput && plate && { [config.plateInput]: tensor("plate", plate) }),
  });
  if (values.length < batch * area) throw new Error("The matting model returned a matte of the wrong size.");

  const matte = buffer("matte", area);
  for (let row = 0; row < area; row += width) {
    for (let x = 0; x < width; x++) {
      const plain = values[row + x]!;
      const value = config.mirror ? (plain + values[area + row + width - 1 - x]!) / 2 : plain;
      // What isn't a number becomes room: the stabiliser would carry it through all later frames.
      matte[row + x] = value > 1 ? 1 : value > 0 ? value : 0;
    }
  }
  return matte;
}

export async function runNetwork(
  session: InferenceSession,
  { output }: MattingConfig,
  inputs: Record<string, Tensor>,
): Promise<Float32Array> {
  const result = (await session.run(inputs, [output]))[output]!;
  try {
    return (await result.getData()) as Float32Array;
  } finally {
    result.dispose();
  }
}

/** Writes RGB bytes as three normalised planes, one after another. */
export function packTensor(
  bytes: Uint8Array,
  width: number,
  height: number,
  { mean, std }: MattingConfig,
  mirrored: boolean,
  destination: Float32Array,
  offset: number,
): void {
  const step = mirrored ? -3 : 3;
  for (let channel = 0, to = offset; channel < 3; channel++) {
    const levels = Float32Array.from(
      { length: 256 },
      (_, byte) => (byte / 255 - mean[channel]!) / std[channel]!,
    );
    for (let y = 0; y < height; y++) {
      let from = (y * width + (mirrored ? width - 1 : 0)) * 3 + channel;
      for (let x = 0; x < width; x++, from += step) destination[to++] = levels[bytes[from]!]!;
    }
  }
}
