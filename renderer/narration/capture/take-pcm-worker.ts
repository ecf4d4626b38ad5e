// Runs in a worker, so that a busy page loses no samples.

type PcmCommand = "on" | "off" | "flush";
/** The sample rate comes first, with the first sound. */
export type PcmMessage = number | Float32Array | "flushed";

const BLOCK_SAMPLES = 8192;
/** Sound comes every 10 ms at most, but at once when it has waited for a worker that a busy computer held up. */
const CAUGHT_UP_MS = 5;

const block = new Float32Array(BLOCK_SAMPLES);
let filled = 0;
let isOn = false;
/** They wait until the sound from before them has been taken in. */
const commands: PcmCommand[] = [];
let lastCommandAt = 0;
let hasEnded = false;

const post = (message: PcmMessage, transfer: Transferable[] = []) => postMessage(message, { transfer });

/** First the microphone's track as a stream, then commands. */
addEventListener("message", ({ data }: MessageEvent<ReadableStream<AudioData> | PcmCommand>) => {
  if (data instanceof ReadableStream) return void collect(data.getReader());
  commands.push(data);
  lastCommandAt = performance.now();
  if (hasEnded) obey();
});

async function collect(sound: ReadableStreamDefaultReader<AudioData>): Promise<void> {
  for (let isFirst = true; ; isFirst = false) {
    const askedAt = performance.now();
    const { value } = await sound.read();
    if (!value) break;
    if (isFirst) post(value.sampleRate);
    if (isOn) add(channelsOf(value));
    value.close();
    if (performance.now() - Math.max(askedAt, lastCommandAt) > CAUGHT_UP_MS) obey();
  }
  hasEnded = true;
  obey();
}

function obey(): void {
  for (const command of commands.splice(0)) {
    if (command !== "flush") isOn = command === "on";
    else {
      if (filled > 0) send();
      post("flushed");
    }
  }
}

function channelsOf(sound: AudioData): Float32Array[] {
  return Array.from({ length: sound.numberOfChannels }, (_, planeIndex) => {
    const samples = new Float32Array(sound.numberOfFrames);
    sound.copyTo(samples, { planeIndex, format: "f32-planar" });
    return samples;
  });
}

/** Mixes the sound to mono and posts it in blocks. A block that is partly filled at "off" goes on at "on". */
function add(channels: readonly Float32Array[]): void {
  for (let frame = 0; frame < channels[0]!.length; frame++) {
    let sum = 0;
    for (const channel of channels) sum += channel[frame]!;
    block[filled++] = sum / channels.length;
    if (filled === BLOCK_SAMPLES) send();
  }
}

function send(): void {
  const samples = block.slice(0, filled);
  filled = 0;
  post(samples, [samples.buffer]);
}
