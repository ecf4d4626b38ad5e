/** What the installed ffmpeg can do. Versions and builds differ in that, so it is asked instead of judged by its version. */
import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import { NO_H264 } from "./messages.ts";
import { ffmpegPath, ffprobePath } from "./programs.ts";
import { run } from "./run.ts";

/** By program and question. */
const answers = new Map<string, string>();

/** What ffmpeg prints for an option such as "-filters". Each program is asked once. */
async function ask(...question: string[]): Promise<string> {
  const program = ffmpegPath();
  const key = [program, ...question].join(" ");
  const known = answers.get(key);
  if (known !== undefined) return known;
  const { code, stdout } = await run(program, ["-hide_banner", ...question]);
  if (code === 0) answers.set(key, stdout);
  return stdout;
}

/** Whether ffmpeg's list of filters or encoders has this name. How many letters of flags precede it varies. */
const lists = (list: string, name: string): boolean => new RegExp(`^ *\\S+ +${name} `, "m").test(list);

export const hasFilter = async (name: string): Promise<boolean> => lists(await ask("-filters"), name);

/**
 * The arguments that give ffmpeg a filter graph by way of a file in `folder`: some would be longer than the 32,767
 * characters that a command may have on Windows.
 */
export async function graphArgs(graph: string, folder: string): Promise<string[]> {
  const file = join(folder, "graph.txt");
  await writeFile(file, graph);
  const option = "-filter_complex_script"; // Until version 8.
  return [(await ask("-h", "long")).includes(option) ? option : "-/filter_complex", file];
}

/** Makes sure that both programs work, and can write a video, before a long job depends on them. */
export async function assertFfmpeg(): Promise<void> {
  const [encoders] = await Promise.all([start(ffmpegPath(), "-encoders"), start(ffprobePath(), "-version")]);
  if (!lists(encoders, "libx264")) throw new Error(NO_H264);
}

/** Returns what a program prints, or throws the reason why it doesn't work. */
async function start(program: string, question: string): Promise<string> {
  const fail = (reason: string) => new Error(`The bundled FFmpeg could not start (${program}): ${reason}`);
  const { code, stdout, stderr } = await run(program, ["-hide_banner", question]).catch((error: Error) => {
    throw fail(error.message);
  });
  if (code !== 0) throw fail(stderr.trim() || `exit code ${code}`);
  return stdout;
}
