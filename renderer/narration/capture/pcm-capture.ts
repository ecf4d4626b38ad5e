import type { PcmMessage } from "./take-pcm-worklet.ts";
// Imported in any other way, so small a file is inlined as a "data:" address, which the page's policy refuses.
// oxlint-disable-next-line import/default -- the bundler makes that export
import processorUrl from "./take-pcm-worklet.ts?worker&url";

const FLUSH_MS = 1000;

/** The microphone's samples, without the recorder's compression. It begins switched off. */
export interface PcmCapture {
  sampleRate: number;
  setRecording(on: boolean): void;
  /** Resolves once the partly filled block has been delivered, or after a second. */
  flush(): Promise<void>;
  close(): void;
}

/** Resolves with nothing where that can't be done; the take then has the recorder's sound only. */
export async function startPcmCapture(
  stream: MediaStream,
  onSamples: (samples: Float32Array) => void,
): Promise<PcmCapture | undefined> {
  const [track] = stream.getAudioTracks();
  if (!track) return undefined;
  let context: AudioContext | undefined;
  try {
    context = openContext(track.getSettings().sampleRate);
    await context.audioWorklet.addModule(processorUrl);
    return connect(context, track, onSamples);
  } catch (error) {
    console.warn("[narration] Recording without lossless audio:", error);
    void context?.close();
    return undefined;
  }
}

function openContext(sampleRate: number | undefined): AudioContext {
  // With the short buffers of the default, a busy computer loses samples.
  const latencyHint = "playback";
  try {
    return new AudioContext({ latencyHint, sampleRate });
  } catch {
    return new AudioContext({ latencyHint });
  }
}

function connect(
  context: AudioContext,
  track: MediaStreamTrack,
  onSamples: (samples: Float32Array) => void,
): PcmCapture {
  const source = context.createMediaStreamSource(new MediaStream([track]));
  const processor = new AudioWorkletNode(context, "take-pcm", { numberOfInputs: 1, numberOfOutputs: 0 });
  const { port } = processor;
  let onFlushed = () => {};
  port.onmessage = ({ data }: MessageEvent<PcmMessage>) =>
    data === "flushed" ? onFlushed() : onSamples(data);
  source.connect(processor);
  return {
    sampleRate: context.sampleRate,
    setRecording: (on) => port.postMessage(on ? "on" : "off"),
    flush: () =>
      new Promise((resolve) => {
        onFlushed = resolve;
        setTimeout(resolve, FLUSH_MS);
        port.postMessage("flush");
      }),
    close() {
      source.disconnect();
      port.close();
      void context.close();
    },
  };
}
