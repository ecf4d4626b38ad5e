/** The ffmpeg runs that committing and finishing share. All paths are absolute. */
import { temporaryFolder } from "../../platform/index.ts";
import { AAC_ARGS, graphArgs, inputArgs, runFfmpeg } from "../render/ffmpeg/index.ts";

/** Encodes a section's final audio. */
export const mp3Args = (input: string, output: string): string[] => [
  ...["-y", ...inputArgs(input)],
  ...["-ar", "44100", "-ac", "1", "-c:a", "libmp3lame", "-b:a", "128k", output],
];

/** Makes a section's final video: the picture of one file, copied, with the sound of another. */
export const muxArgs = (video: string, audio: string, output: string): string[] => [
  ...["-y", ...inputArgs(video), ...inputArgs(audio), "-map", "0:v", "-map", "1:a"],
  ...["-c:v", "copy", ...AAC_ARGS, "-movflags", "+faststart", output],
];

export interface GraphRun {
  inputs: readonly string[];
  chains: readonly string[];
  /** The arguments of all outputs. */
  outputs: readonly string[];
}

export async function runGraph({ inputs, chains, outputs }: GraphRun, signal?: AbortSignal): Promise<void> {
  await using folder = temporaryFolder("graph");
  const graph = await graphArgs(chains.join(";"), folder.path);
  await runFfmpeg({
    args: ["-y", ...inputs.flatMap((input) => inputArgs(input)), ...graph, ...outputs],
    signal,
  });
}

/** The chain that plays the labelled sounds one after another. */
export const concatChain = (labels: readonly string[]): string =>
  `${labels.join("")}concat=n=${labels.length}:v=0:a=1`;
