/** The ffmpeg runs that committing and finishing share. All paths are absolute. */
import fs from "node:fs";
import path from "node:path";
import { temporaryFolder } from "../../platform/index.ts";
import { AAC_ARGS, inputArgs, runFfmpeg } from "../render/ffmpeg/index.ts";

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

/** Runs a filter graph from a script file: some 200 cuts would exceed the command line of Windows. */
export async function runGraph({ inputs, chains, outputs }: GraphRun, signal?: AbortSignal): Promise<void> {
  await using folder = temporaryFolder("graph");
  const script = path.join(folder.path, "graph.txt");
  fs.writeFileSync(script, chains.join(";"));
  const args = ["-y", ...inputs.flatMap((input) => inputArgs(input)), "-filter_complex_script", script];
  await runFfmpeg({ args: [...args, ...outputs], signal });
}

/** The chain that plays the labelled sounds one after another. */
export const concatChain = (labels: readonly string[]): string =>
  `${labels.join("")}concat=n=${labels.length}:v=0:a=1`;
