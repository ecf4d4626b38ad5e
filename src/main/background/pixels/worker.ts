/** A thread of the `WorkerPool`. It takes its messages one at a time, in order. */
import { parentPort } from "node:worker_threads";
import { errorText } from "../../../shared/base/errors.ts";
import { colourStats, prepareBackground, type ColourStats } from "./background-picture.ts";
import { compositeFrame, lowBackground, shapeMatte, type CompositeSettings } from "./compositor.ts";
import { awayFromPerson, medianPlate, paintOut, type PlateSample } from "./empty-room.ts";
import { bytesToPlane, copy, downscale, lumaOf, planeToBytes, rgbToPlanes } from "./image-ops.ts";
import { guidedUpsample } from "./matte-refine.ts";
import { release, unforkedMemory } from "./memory.ts";
import { perChannel, scratch, type Colour, type Plane } from "./plane.ts";

interface Frame {
  /** Three bytes a pixel. */
  frame: Uint8Array;
  width: number;
  height: number;
}

/** A frame with the model's matte of it, which has the model's size. */
interface MattedFrame extends Frame {
  alpha: Plane;
}

/** A background picture at the frame's size and on the low grid, in memory that all threads share. */
export interface PreparedPicture {
  planes: Colour;
  low: Colour;
}

const backgrounds = new Map<string, PreparedPicture>();

const shared = (colour: Colour): Colour =>
  perChannel((channel) => {
    const { data, width, height } = colour[channel];
    const memory = unforkedMemory(data.byteLength, { shared: true });
    return copy(colour[channel], { data: new Float32Array(memory, 0, data.length), width, height });
  });

/** They run inside `scratch`, so none returns a plane that it has made. */
const TASKS = {
  /** Returns the matte at the frame's size, a byte a pixel. */
  refine({ alpha, frame, width, height }: MattedFrame) {
    const luma = lumaOf(frame, width, height);
    release(frame);
    return planeToBytes(guidedUpsample({ alpha, lowLuma: downscale(luma, alpha.width, alpha.height), luma }));
  },

  /** `key` names a registered picture; without one the room is blurred. */
  composite(request: Frame & { key: string | null; matte: Uint8Array; settings: CompositeSettings }) {
    const { key, frame, matte, width, height, settings } = request;
    const picture = key ? backgrounds.get(key) : { planes: null, low: null };
    if (!picture) throw new Error("The background picture wasn't ready.");
    const alpha = shapeMatte(bytesToPlane(matte, width, height), settings);
    release(matte);
    const behind = { background: picture.planes, backgroundLow: picture.low };
    return compositeFrame({ frame, width, height, alpha, ...behind, settings }, frame);
  },

  prepare(request: Frame & { room: ColourStats | null; depth: number; matchLight: number }): PreparedPicture {
    const { frame, width, height, ...look } = request;
    const planes = prepareBackground({ image: rgbToPlanes(frame, width, height), ...look });
    return { planes: shared(planes), low: shared(lowBackground(planes)) };
  },

  /** The colours of the room alone, in a frame of the matte's size. */
  roomStats: ({ alpha, frame, width, height }: MattedFrame) =>
    colourStats(rgbToPlanes(frame, width, height), {
      ...alpha,
      data: alpha.data.map((value) => (value < 0.05 ? 1 : 0)),
    }),

  /** Where a sample for a plate shows the room, a byte a pixel. */
  freeMask: ({ alpha, width, height }: Omit<MattedFrame, "frame">) =>
    planeToBytes(awayFromPerson(alpha, width, height, { margin: 0.012, threshold: 0.03 })),

  plate: ({ samples, width, height }: { samples: PlateSample[]; width: number; height: number }) =>
    medianPlate(samples, width, height),

  paintOut: ({ alpha, frame, width, height }: MattedFrame) => paintOut(frame, width, height, alpha),
};

export type PoolTasks = typeof TASKS;

export type PoolRequest =
  | { type: "background"; key: string; picture: PreparedPicture }
  | { type: "forget"; key: string }
  | { type: keyof PoolTasks; id: number; input: unknown };

export type PoolReply = { id: number; data: unknown } | { id: number; error: string };

function handle(request: PoolRequest): PoolReply | undefined {
  if (request.type === "forget") return void backgrounds.delete(request.key);
  if (request.type === "background") return void backgrounds.set(request.key, request.picture);
  try {
    return { id: request.id, data: scratch(() => TASKS[request.type](request.input as never)) };
  } catch (error) {
    return { id: request.id, error: errorText(error) };
  }
}

parentPort!.on("message", (request: PoolRequest) => {
  const reply = handle(request);
  if (!reply) return;
  const bytes = "data" in reply && reply.data instanceof Uint8Array ? reply.data : null;
  parentPort!.postMessage(reply, bytes ? [bytes.buffer as ArrayBuffer] : []);
});
