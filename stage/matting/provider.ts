import { InferenceSession, Tensor } from "onnxruntime-web/webgpu";
import type { MattingConfig, MattingProvider } from "../../src/shared/matting-protocol.ts";
import { packTensor, runNetwork } from "./infer.ts";

/** Some drivers compute nonsense without failing. A graphics card is used when it stays this close to the processor. */
const GPU_TOLERANCE = 0.02;

/** Returns a session on the first of the configured providers that can run the network. */
export async function chooseProvider(
  config: MattingConfig,
  model: Uint8Array,
  gpuTest: () => Promise<boolean> = hasGraphicsCard,
): Promise<{ session: InferenceSession; provider: MattingProvider }> {
  let failure: unknown = new Error("No way to run the matting model on this computer.");
  for (const provider of config.providers) {
    if (provider === "webgpu" && !(await gpuTest())) continue;
    let session: InferenceSession | undefined;
    try {
      session = await createInferenceSession(model, provider);
      if (provider !== "webgpu" || (await agreesWithCpu(config, model, session)))
        return { session, provider };
    } catch (error) {
      failure = error;
    }
    await session?.release().catch(() => undefined);
  }
  throw failure;
}

/** A software adapter counts as none: its answers are right, but it is many times slower than WebAssembly. */
async function hasGraphicsCard(): Promise<boolean> {
  const adapter = await navigator.gpu?.requestAdapter().catch(() => null);
  return !!adapter && !adapter.info.isFallbackAdapter;
}

const createInferenceSession = (model: Uint8Array, provider: MattingProvider): Promise<InferenceSession> =>
  InferenceSession.create(model, {
    executionProviders: [provider === "webgpu" ? { name: "webgpu", preferredLayout: "NCHW" } : "wasm"],
    graphOptimizationLevel: "all",
  });

async function agreesWithCpu(
  config: MattingConfig,
  model: Uint8Array,
  gpu: InferenceSession,
): Promise<boolean> {
  const cpu = await createInferenceSession(model, "wasm");
  const difference = await gpuCpuDifference(config, gpu, cpu).finally(() => cpu.release());
  if (difference <= GPU_TOLERANCE) return true;
  console.warn(`The GPU's matte differed from the CPU's by ${difference.toFixed(3)}; using the CPU.`);
  return false;
}

/** The largest difference between both answers to the test frame. Networks that need a plate aren't compared. */
async function gpuCpuDifference(config: MattingConfig, gpu: InferenceSession, cpu: InferenceSession) {
  if (config.plateInput) return 0;
  const inputs = { [config.imageInput]: syntheticTestFrame(config, 512, 288) };
  const [onGpu, onCpu] = await Promise.all([
    runNetwork(gpu, config, inputs),
    runNetwork(cpu, config, inputs),
  ]);
  return onGpu.reduce((largest, value, i) => Math.max(largest, Math.abs(value - onCpu[i]!)), 0);
}

/** A soft figure in front of a patterned backdrop. */
function syntheticTestFrame(config: MattingConfig, width: number, height: number): Tensor {
  const bytes = new Uint8Array(width * height * 3);
  for (let y = 0, at = 0; y < height; y++) {
    for (let x = 0; x < width; x++) {
      const u = (x - width / 2) / (0.18 * width);
      const v = (y - 0.55 * height) / (0.35 * height);
      const figure = Math.exp(-(u * u + v * v));
      const backdrop = (120 + 60 * Math.sin(x / 9) * Math.cos(y / 13)) * (1 - figure);
      bytes[at++] = Math.round(backdrop + 200 * figure);
      bytes[at++] = Math.round(0.9 * backdrop + 150 * figure);
      bytes[at++] = Math.round(0.8 * backdrop + 120 * figure);
    }
  }
  const values = new Float32Array(bytes.length);
  packTensor(bytes, width, height, config, false, values, 0);
  return new Tensor("float32", values, [1, 3, height, width]);
}
