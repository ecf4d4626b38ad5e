/** The tools that inspect and edit media files with FFmpeg. A stopped turn cancels their runs. */
import { z } from "zod";
import {
  analyzeInput,
  editMediaInput,
  runFfmpegInput,
  TRANSITIONS,
} from "../../../../shared/media/edit-requests.ts";
import { probeMedia } from "../../../background/video-io/index.ts";
import {
  analyzeMedia,
  failure,
  modelImage,
  runMediaOperation,
  runRawFfmpeg,
  type MediaAnalysis,
} from "../../../media/index.ts";
import { copyFileSync, LAYOUT, metaPath, META_DIR, resolveInside } from "../../../workspace/index.ts";
import { normalisePath } from "../../paths.ts";
import { NOT_TEXT, readUtf8 } from "../../text-files.ts";
import { errorOutput, imagePart, textPart } from "../model-output.ts";
import { keepBackground } from "../footage-backgrounds.ts";
import { tool, type ModelOutput, type Refusal, type ToolCall, type ToolContext } from "../tool.ts";
import type { Writes } from "../writes.ts";

export const createMediaTools = (
  { workspace, workspace: { root }, onChanged }: ToolContext,
  writes: Writes,
) => ({
  probe_media: tool({
    description:
      "Read what a video, audio or image file holds: its container, length and size, and each stream's codec, picture size, frame rate, sample rate and channels. Call it before any edit, so that you choose times and sizes that exist.",
    inputSchema: z.object({ path: z.string().min(1).describe("Workspace path of the file") }),
    async execute({ path }) {
      try {
        return { path: normalisePath(root, path), ...(await probeMedia(resolveInside(root, path))) };
      } catch (error) {
        return failure(error);
      }
    },
  }),

  analyze_media: tool({
    description:
      "Analyse a video or audio file: silent stretches (for trimming pauses), scene cuts (for splitting footage), loudness in LUFS (for levelling), a waveform picture, and a contact sheet of frames. The pictures come back as images that you can see.",
    inputSchema: analyzeInput,
    execute: ({ path, ...settings }, { abortSignal }): Promise<MediaAnalysis | Refusal> =>
      analyzeMedia({ root, input: path, ...settings, signal: abortSignal }).catch(failure),
    toModelOutput: ({ output }) =>
      "error" in output ? errorOutput(output.error) : analysisOutput(root, output),
  }),

  edit_media: tool({
    description: [
      "Make a new video, audio or image file from existing ones with FFmpeg. The source never changes; the result is a new file under assets/ that can go on the timeline. Operations:",
      "- trim: keep a stretch between two times",
      "- extract_audio: save a video's sound as an audio file",
      "- remove_audio: a silent copy of a video",
      "- replace_audio: put new sound on a video, in place of its own or mixed with it",
      `- concat: join files, with hard cuts or a transition (${TRANSITIONS.join(", ")})`,
      "- speed: 0.25 to 4 times as fast, keeping the pitch",
      "- reverse: play backwards, up to 60 s",
      "- transform: crop, reframe to an aspect ratio, rotate, flip or resize",
      "- fade: fade picture or sound in and out",
      "- audio_clean: gain, loudness, denoise, high-pass, trim silence",
      "- convert: another format, codec, quality, size or frame rate",
      "- frames: grab stills into a folder under assets/images/",
      "- still_to_video: turn an image into a clip, with a slow zoom or pan if wanted",
      "- loop: repeat a number of times, or up to a length",
      "- stabilize: steady shaky footage, in two passes",
      "Call probe_media first. Use run_ffmpeg for anything else that FFmpeg can do.",
    ].join("\n"),
    inputSchema: editMediaInput,
    execute: ({ edit: op, output }, call) =>
      writes.exclusive(output.trim() ? [writes.outputPath(output.trim())] : [], () =>
        runMediaOperation({ root, op, output, signal: call.abortSignal }).then((result) => {
          const { path, files } = result;
          onChanged([path, ...(files ?? [])]);
          if (op.operation !== "concat") keepBackground({ workspace, writes, call }, op.input, path);
          const message = files
            ? `Wrote ${files.length} stills to ${path}/. Look at one with view_image.`
            : `Wrote ${path}. The source is unchanged. To use it, point a clip's src at it in video.json, then run validate_video.`;
          return { ok: true, operation: op.operation, ...result, message };
        }, failure),
      ),
  }),

  run_ffmpeg: tool({
    description:
      "Run FFmpeg with your own arguments, for edits that edit_media can't make: colour grading, blur and sharpening, overlays and picture in picture, chroma key, burnt-in text, audio filters, split screens. " +
      "The tool adds the listed inputs, in order, and the output path itself, and never overwrites a file. " +
      "Refused: URLs and protocols, the input and overwrite options (-i, -y), filter scripts, the movie, amovie and sendcmd filters, more than one output, and files outside the workspace; a relative path inside a filter is a workspace path. " +
      "Source filters such as color or sine work inside a filter graph. A failure returns FFmpeg's last error lines: fix the arguments and try again. Prefer edit_media when it covers the job.",
    inputSchema: runFfmpegInput,
    execute: ({ inputs, args, output }, call) =>
      writes.exclusive([writes.outputPath(output)], () => {
        const addFile = (path: string, source: string) => addWritten(root, writes, call, path, source);
        return runRawFfmpeg({ root, inputs, args, output, addFile, signal: call.abortSignal }).then(
          ({ path, info }) => {
            onChanged([path]);
            if (inputs.length === 1) keepBackground({ workspace, writes, call }, inputs[0]!, path);
            return { ok: true, path, info, message: `Wrote ${path}. The inputs are unchanged.` };
          },
          failure,
        );
      }),
  }),
});

/** Adds a file that an FFmpeg filter has written, with the guards and the review of one from write_file. */
async function addWritten(
  root: string,
  writes: Writes,
  call: ToolCall,
  given: string,
  source: string,
): Promise<void> {
  const path = writes.path(given);
  const refusal = await writes.exclusive([path], () => {
    const locked = writes.stageGuard(path);
    if (locked) return locked;
    // Only text can be reviewed.
    if (readUtf8(source) === NOT_TEXT && !path.startsWith(`${LAYOUT.assets}/`))
      return { error: `${path} isn't text. Have the filter write it under assets/.` };
    writes.snapshot(path, "create", call);
    copyFileSync(source, resolveInside(root, path));
    writes.changed([path]);
    return undefined;
  });
  if (refusal) throw new Error(refusal.error);
}

/** The pictures lie in a cache, and one that was pruned is left out. */
async function analysisOutput(root: string, { images = [], ...facts }: MediaAnalysis): Promise<ModelOutput> {
  if (images.length === 0) return { type: "text", value: JSON.stringify(facts) };
  const cached = async (path: string) => modelImage(metaPath(root, path.slice(META_DIR.length)));
  const pictures = await Promise.all(
    images.map(async ({ kind, path, times = [] }) => {
      const image = await cached(path).catch(() => null);
      const caption =
        kind === "waveform"
          ? `Waveform of ${facts.path}, left to right over ${facts.info.duration ?? "?"}s.`
          : `Contact sheet of ${facts.path}, read left to right, top to bottom. Frame times (s): ${times.join(", ")}.`;
      return image ? [textPart(caption), imagePart(image)] : [];
    }),
  );
  return { type: "content", value: [textPart(JSON.stringify(facts)), ...pictures.flat()] };
}
