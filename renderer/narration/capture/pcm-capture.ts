// oxlint-disable-next-line import/default -- the bundler makes that export
import PcmWorker from "./take-pcm-worker.ts?worker";
import type { PcmMessage } from "./take-pcm-worker.ts";

const FIRST_SOUND_MS = 5000;
const FLUSH_MS = 1000;
/** How many pieces of some 10 ms wait for a worker that a busy computer holds up. The browser drops what comes then. */
const MOST_WAITING = 1000;

/** Not among the language's own types yet. */
declare const MediaStreamTrackProcessor: new (options: {
  track: MediaStreamTrack;
  maxBufferSize: number;
}) => {
  readonly readable: ReadableStream<AudioData>;
};

/** The microphone's samples, without the recorder's compression. It begins switched off. */
export interface PcmCapture {
  sampleRate: number;
  setRecording(on: boolean): void;
  /** Resolves once the partly filled block has been delivered, or after a second. */
  flush(): Promise<void>;
  close(): void;
}

/** Resolves with the first sound. With nothing where that can't be done: the take then has the recorder's sound only. */
export async function startPcmCapture(
  stream: MediaStream,
  onSamples: (samples: Float32Array) => void,
): Promise<PcmCapture | undefined> {
  const track = stream.getAudioTracks()[0]?.clone();
  if (!track) return undefined;
  const worker = new PcmWorker();
  const close = () => {
    track.stop();
    worker.terminate();
  };
  try {
    return await capture({ track, worker, onSamples, close });
  } catch (error) {
    console.warn("[narration] Recording without lossless audio:", error);
    close();
    return undefined;
  }
}

/**
 * Takes the samples from the track itself: an audio context runs on the clock of the speakers, and fills in silence
 * when the microphone is late.
 */
async function capture(parts: {
  track: MediaStreamTrack;
  worker: Worker;
  onSamples: (samples: Float32Array) => void;
  close: () => void;
}): Promise<PcmCapture> {
  const { track, worker, onSamples, close } = parts;
  const { readable } = new MediaStreamTrackProcessor({ track, maxBufferSize: MOST_WAITING });
  const started = Promise.withResolvers<number>();
  let onFlushed = () => {};
  worker.onmessage = ({ data }: MessageEvent<PcmMessage>) => {
    if (typeof data === "number") started.resolve(data);
    else if (data === "flushed") onFlushed();
    else onSamples(data);
  };
  worker.postMessage(readable, [readable]);
  setTimeout(() => started.reject(new Error("The microphone gives no sound.")), FIRST_SOUND_MS);
  return {
    sampleRate: await started.promise,
    setRecording: (on) => worker.postMessage(on ? "on" : "off"),
    flush: () =>
      new Promise((resolve) => {
        onFlushed = resolve;
        setTimeout(resolve, FLUSH_MS);
        worker.postMessage("flush");
      }),
    close,
  };
}
