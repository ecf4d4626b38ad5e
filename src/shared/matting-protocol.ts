/**
 * What the process and the hidden matting page agree on. The page asks for everything below
 * `qx-stage://app/matting-io/<token>/`:
 *
 *     GET  config, model    the `MattingConfig`, and the network's file
 *     POST ready, fatal     { provider } once the network runs; { message } when it can't
 *     GET  next             waits for a frame: its RGB bytes, then the plate's if it has one. 204 at the end
 *     POST result/<id>      the frame's matte, a 32-bit float from 0 to 1 for each pixel
 *     POST error/<id>       { message } when this frame failed
 */
export const MATTING_IO = "matting-io";

export const FRAME_HEADERS = {
  id: "x-qx-id",
  width: "x-qx-width",
  height: "x-qx-height",
  plate: "x-qx-plate",
} as const;

/** Where a network runs: on the graphics card, or on the processor. */
export type MattingProvider = "webgpu" | "wasm";

export interface MattingConfig {
  modelId: string;
  /** In order of preference. */
  providers: MattingProvider[];
  /** The network's names for its inputs and its output. */
  imageInput: string;
  plateInput?: string;
  output: string;
  /** Each channel, from 0 to 1, is fed as (value − mean) / std. */
  mean: [number, number, number];
  std: [number, number, number];
  /** Whether the mirrored frame is run too, and both mattes averaged. */
  mirror: boolean;
}
