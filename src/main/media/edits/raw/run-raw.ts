import fs from "node:fs";
import path from "node:path";
import { probeMedia, type ProbeSummary } from "../../../background/video-io/index.ts";
import { inputArgs, runFfmpeg } from "../../../render/ffmpeg/index.ts";
import { noteEdit } from "../../sounds.ts";
import { assertWhole, resolveInputs } from "../inputs.ts";
import { runJob } from "../jobs.ts";
import { OperationError } from "../operation-error.ts";
import { ALL_KINDS, checkOutput } from "../outputs.ts";
import { produceNew } from "../produce.ts";
import type { GraphFilter } from "./graph.ts";
import { checkFfmpegArgs, filterFiles } from "./guard.ts";
import { checkReading } from "./reading.ts";
import { fillScratch, writtenFiles } from "./scratch.ts";

export interface RawRequest {
  root: string;
  /** Workspace paths. */
  inputs: readonly string[];
  /** Everything between the inputs and the output. A relative path in a filter is a workspace path. */
  args: readonly string[];
  output: string;
  /** Puts a copy of a further file, such as a filter's statistics, at a free workspace path, or throws. */
  addFile: (rel: string, source: string) => Promise<void>;
  signal?: AbortSignal;
  timeoutMs?: number;
}

/** Runs an ffmpeg command that a model wrote, for edits that no operation covers, into one new file. */
export const runRawFfmpeg = ({
  root,
  inputs,
  args,
  output,
  addFile,
  signal,
  timeoutMs = 10 * 60_000,
}: RawRequest): Promise<{ path: string; info: ProbeSummary }> =>
  runJob(signal, async (signal) => {
    if (inputs.length === 0) throw new OperationError("List at least one input file.");
    const filters = checkFfmpegArgs(args);
    const sources = await resolveInputs(root, inputs);
    // That filter opens its file as ffmpeg opens an input, and would follow a playlist.
    await resolveInputs(root, filters.flatMap(subtitleFiles));
    if (output.includes("%")) {
      throw new OperationError(
        'The output is one file; frame sequences go through edit_media with operation "frames".',
      );
    }
    const rel = checkOutput(root, output, ALL_KINDS);

    const limit = AbortSignal.timeout(timeoutMs);
    const made = await produceNew({ root, rel }, async (file) => {
      const scratch = path.join(path.dirname(file), "scratch");
      fs.mkdirSync(scratch);
      const named = [...new Set(filters.flatMap(filterFiles))];
      await fillScratch(scratch, root, named);
      const files = sources.flatMap(({ abs }) => inputArgs(abs));
      // Relative, so that a "%" in the workspace's own path can't make it a pattern.
      const command = ["-nostdin", "-y", ...files, ...args, `../${path.basename(file)}`];
      await checkReading(command, sources.length, signal);
      const stderr = await runFfmpeg({
        args: command,
        cwd: scratch,
        signal: AbortSignal.any([signal, limit]),
      }).catch((error) => {
        if (!limit.aborted) throw error;
        throw new OperationError(
          `FFmpeg ran for more than ${Math.round(timeoutMs / 60_000)} minutes and was stopped.`,
        );
      });
      assertWhole(sources, stderr);
      for (const written of writtenFiles(scratch, root, named))
        await addFile(written, path.join(scratch, written));
    });
    const result = { path: rel, info: await probeMedia(made) };
    noteEdit(root, result, sources);
    return result;
  });

const subtitleFiles = ({ name, options }: GraphFilter): string[] =>
  options
    .filter(
      ({ key }, index) =>
        name === "subtitles" && (key === "filename" || key === "f" || (key === null && index === 0)),
    )
    .map(({ value }) => value);
