// Runs on the audio thread, loaded from a file of its own.

declare class AudioWorkletProcessor {
  readonly port: MessagePort;
}
declare function registerProcessor(name: string, processor: new () => AudioWorkletProcessor): void;

type PcmCommand = "on" | "off" | "flush";
export type PcmMessage = Float32Array | "flushed";

const BLOCK_SAMPLES = 8192;

/** Mixes its input to mono and posts it in blocks. A block that is partly filled at "off" goes on at "on". */
class TakePcm extends AudioWorkletProcessor {
  readonly #block = new Float32Array(BLOCK_SAMPLES);
  #filled = 0;
  #isOn = false;

  constructor() {
    super();
    this.port.onmessage = ({ data }: MessageEvent<PcmCommand>) => {
      if (data !== "flush") return void (this.#isOn = data === "on");
      if (this.#filled > 0) this.#send();
      this.port.postMessage("flushed");
    };
  }

  process([channels = []]: Float32Array[][]): boolean {
    const frames = this.#isOn ? (channels[0]?.length ?? 0) : 0;
    for (let frame = 0; frame < frames; frame++) {
      let sum = 0;
      for (const channel of channels) sum += channel[frame]!;
      this.#block[this.#filled++] = sum / channels.length;
      if (this.#filled === BLOCK_SAMPLES) this.#send();
    }
    return true;
  }

  #send(): void {
    const samples = this.#block.slice(0, this.#filled);
    this.#filled = 0;
    this.port.postMessage(samples, [samples.buffer]);
  }
}

registerProcessor("take-pcm", TakePcm);
