import { loadable } from "../../src/shared/addresses.ts";
import { errorText } from "../../src/shared/base/errors.ts";
import { FRAME_HEADERS, MATTING_IO, type MattingConfig } from "../../src/shared/matting-protocol.ts";
import { inferMatte } from "./infer.ts";
import { chooseProvider } from "./provider.ts";

/** Starts the network, then mattes the frames of the process one at a time until it has no more. */
export async function mattingLoop(gpuTest?: () => Promise<boolean>): Promise<void> {
  const network = await start(gpuTest).catch((error) => void postFailure("fatal", error));
  while (network) {
    const next = await fetch(ioUrl("next")).catch(() => null);
    if (next?.status !== 200) return;
    const id = next.headers.get(FRAME_HEADERS.id) ?? "";
    try {
      const { frame, plate, width, height } = await readFrame(next);
      await postIo(
        `result/${id}`,
        await inferMatte(network.session, network.config, frame, plate, width, height),
      );
    } catch (error) {
      if (!(await postFailure(`error/${id}`, error))) return;
    }
  }
}

async function start(gpuTest?: () => Promise<boolean>) {
  const config: MattingConfig = await (await request("config")).json();
  const { session, provider } = await chooseProvider(config, await (await request("model")).bytes(), gpuTest);
  await postIo("ready", JSON.stringify({ provider }));
  return { session, config };
}

async function readFrame(response: Response) {
  const width = Number(response.headers.get(FRAME_HEADERS.width));
  const height = Number(response.headers.get(FRAME_HEADERS.height));
  const hasPlate = response.headers.get(FRAME_HEADERS.plate) === "1";
  const body = await response.bytes();
  const size = width * height * 3;
  if (!(size > 0) || body.length < (hasPlate ? 2 * size : size))
    throw new Error("A frame arrived incomplete.");
  return {
    frame: body.subarray(0, size),
    plate: hasPlate ? body.subarray(size, 2 * size) : null,
    width,
    height,
  };
}

function ioUrl(action: string): string {
  const token = new URLSearchParams(location.search).get("token") ?? "";
  return loadable(`qx-stage://app/${MATTING_IO}/${encodeURIComponent(token)}/${action}`);
}

async function request(action: string, init?: RequestInit): Promise<Response> {
  const response = await fetch(ioUrl(action), init);
  if (!response.ok) throw new Error(`The request for "${action}" failed (HTTP ${response.status}).`);
  return response;
}

const postIo = (action: string, body: BodyInit) => request(action, { method: "POST", body });

/** Resolves with whether the process got it. */
const postFailure = (action: string, error: unknown): Promise<boolean> =>
  postIo(action, JSON.stringify({ message: errorText(error) })).then(
    () => true,
    () => false,
  );
