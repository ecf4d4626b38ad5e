/** What a model may ask of ffmpeg. The descriptions reach it as part of its tools' parameters. */
import { z } from "zod";
import { AUDIO_EXTS, VIDEO_EXTS } from "./edit-formats.ts";

/** As ffmpeg's `xfade` names them. */
export const TRANSITIONS = [
  "fade",
  "fadeblack",
  "fadewhite",
  "dissolve",
  "wipeleft",
  "wiperight",
  "wipeup",
  "wipedown",
  "slideleft",
  "slideright",
  "circleopen",
  "circleclose",
  "pixelize",
  "radial",
  "smoothleft",
  "smoothright",
] as const;

/**
 * Both ends are allowed, and so are fractions unless the field adds int().
 */
const between = (min: number, max: number) => z.number().min(min).max(max);
/**
 * Asks for at least one character and no more: whether the file exists, or is of the right kind,
 * is left to whoever runs the operation.
 */
const path = z.string().min(1);
/**
 * describe returns a new schema, so path itself stays without a description and other fields can
 * give it their own.
 */
const input = path.describe("Workspace path of the source file, e.g. assets/video/intro.mp4");
/**
 * Has no upper limit, because the length of the source isn't known while the request is parsed. A
 * time past the end gets through here.
 */
const seconds = z.number().min(0);
/**
 * Already optional, so a field can add only its description. Odd sizes such as 1281 pass; evenness
 * isn't asked for here.
 */
const size = between(16, 7680).int().optional();
/**
 * Fractions pass, so 29.97 is accepted. Each field adds its own optional() or default, and without
 * one the rate would be required.
 */
const fps = between(1, 120);
/**
 * Whole pixels from min upwards. A crop uses 0 for its corner and 2 for its sides; the rectangle
 * isn't compared with the source's size, which the schema doesn't know.
 */
const pixels = (min: number) => z.number().int().min(min);
/**
 * Spread into operations that can take a part of the source. Unlike trim, whose start becomes 0,
 * an omitted start stays undefined here. The two times aren't compared with each other.
 */
const span = { start: seconds.optional(), end: seconds.optional() };

/**
 * Builds one member of the union below. Name is inferred as the literal, such as "trim", and not
 * as string; the union's choice of member and the Operation type both depend on that. The shape is
 * spread last, so a field called operation in it would replace the tag.
 */
const operation = <Name extends string, Shape extends z.ZodRawShape>(name: Name, shape: Shape) =>
  z.object({ operation: z.literal(name), ...shape });

/**
 * The operation field picks the member first, so a bad request is reported against that
 * operation's fields alone. For example, { operation: "trim", input: "a.mp4" } parses to start 0
 * and fast false, with end left out. Fields that depend on one another aren't checked together: a
 * loop may arrive with both count and duration or with neither, and frames likewise with times and
 * every. Code that runs an operation has to decide those cases itself.
 */
export const mediaOperationSchema = z.discriminatedUnion("operation", [
  operation("trim", {
    input,
    start: seconds.default(0).describe("Seconds into the source"),
    end: seconds.optional().describe("Seconds into the source; omit for the end"),
    fast: z
      .boolean()
      .default(false)
      .describe("Stream copy instead of re-encoding: instant, but cuts land on the nearest keyframe"),
  }),
  operation("extract_audio", {
    input,
    ...span,
    format: z.enum(AUDIO_EXTS).default("wav").describe("wav is lossless; mp3/m4a are small"),
  }),
  operation("remove_audio", { input }),
  operation("replace_audio", {
    input: path.describe("The video"),
    audio: path.describe("Workspace path of the audio (or a video whose sound to use)"),
    offset: seconds.default(0).describe("Where in the video the new audio starts, in seconds"),
    mode: z
      .enum(["replace", "mix"])
      .default("replace")
      .describe("replace drops the video's own sound; mix keeps it under the new audio"),
    volume: between(0, 4).default(1).describe("Gain for the new audio (1 = as is)"),
    originalVolume: between(0, 4).default(1).describe("Gain for the video's own sound when mixing"),
  }),
  operation("concat", {
    inputs: z.array(path).min(2).max(30).describe("Files to join, in order. All video or all audio."),
    transition: z.enum(TRANSITIONS).optional().describe("Transition between clips; omit for hard cuts"),
    transitionSeconds: between(0.1, 5).default(0.5),
    width: size.describe("Output size; defaults to the first clip's"),
    height: size,
    fps: fps.optional().describe("Output frame rate; defaults to the first clip's"),
  }),
  operation("speed", {
    input,
    factor: between(0.25, 4).describe("2 = twice as fast, 0.5 = half speed. Pitch is kept."),
  }),
  operation("reverse", { input }),
  operation("transform", {
    input,
    crop: z
      .object({ x: pixels(0), y: pixels(0), width: pixels(2), height: pixels(2) })
      .optional()
      .describe("Crop rectangle in source pixels"),
    aspect: z
      .string()
      .regex(/^\d+(\.\d+)?:\d+(\.\d+)?$/)
      .optional()
      .describe("Crop to an aspect ratio such as 9:16 or 1:1 (largest area that fits)"),
    anchor: z
      .enum(["center", "left", "right", "top", "bottom"])
      .default("center")
      .describe("Which part to keep when cropping to an aspect"),
    rotate: z.literal([0, 90, 180, 270]).default(0).describe("Clockwise degrees"),
    flip: z.enum(["none", "horizontal", "vertical"]).default("none"),
    width: size.describe("Output width; with only one of width/height the other follows the aspect"),
    height: size,
    fit: z
      .enum(["cover", "contain", "stretch"])
      .default("cover")
      .describe("With width and height: cover crops to fill, contain letterboxes, stretch distorts"),
    padColor: z
      .string()
      .regex(/^(#?[0-9a-fA-F]{6}|black|white)$/)
      .default("black")
      .describe("Letterbox colour for contain"),
  }),
  operation("fade", {
    input,
    fadeIn: seconds.default(0),
    fadeOut: seconds.default(0),
    target: z.enum(["both", "video", "audio"]).default("both"),
    color: z.enum(["black", "white"]).default("black"),
  }),
  operation("audio_clean", {
    input,
    gainDb: between(-40, 40).optional().describe("Fixed gain in dB"),
    normalizeLufs: between(-40, -5)
      .optional()
      .describe("Loudness target, e.g. -14 for social, -16 for voice, -23 for broadcast (two-pass, linear)"),
    truePeak: between(-9, 0).default(-1.5),
    denoise: z
      .enum(["off", "light", "strong"])
      .default("off")
      .describe("Broadband noise reduction (hiss, hum floor)"),
    highpassHz: between(20, 400).optional().describe("Remove rumble below this frequency, e.g. 80"),
    trimSilence: z.boolean().default(false).describe("Cut silence at the start and end"),
    format: z
      .enum(AUDIO_EXTS)
      .optional()
      .describe("Output format for audio files; defaults to wav. Video inputs keep their picture."),
  }),
  operation("convert", {
    input,
    format: z
      .enum([...VIDEO_EXTS, ...AUDIO_EXTS, "gif", "webp", "png", "jpg"])
      .optional()
      .describe("Target format; defaults to the output path's extension"),
    codec: z
      .enum(["h264", "hevc", "prores"])
      .optional()
      .describe("Video codec for mp4/mov/mkv (prores is mov only)"),
    quality: z
      .enum(["high", "medium", "small"])
      .default("high")
      .describe("Encode quality: high (near lossless), medium, small (smaller files)"),
    fps: fps.optional(),
    width: size.describe("Scale to this width (height follows)"),
    ...span,
  }),
  operation("frames", {
    input,
    times: z.array(seconds).max(60).optional().describe("Seconds to grab a still at"),
    every: z.number().min(0.04).optional().describe("Grab a still every N seconds instead of at times"),
    maxFrames: between(1, 200).int().default(60),
    format: z.enum(["png", "jpg"]).default("png"),
  }),
  operation("still_to_video", {
    input: path.describe("Workspace path of an image"),
    duration: between(0.1, 600),
    motion: z.enum(["none", "zoom_in", "zoom_out", "pan_left", "pan_right"]).default("none"),
    width: size.describe("Output size; defaults to the image's (rounded to even)"),
    height: size,
    fps: fps.default(30),
  }),
  operation("loop", {
    input,
    count: between(2, 100).int().optional().describe("Total plays"),
    duration: between(0.1, 3600).optional().describe("Loop until this many seconds instead"),
  }),
  operation("stabilize", {
    input,
    smoothing: between(1, 100)
      .int()
      .default(15)
      .describe("Frames to average camera motion over; higher is steadier"),
  }),
]);

/**
 * The type after parsing, so fields with a default are always present: a trim's start is a number
 * here, though the sender may omit it.
 */
export type MediaOperation = z.output<typeof mediaOperationSchema>;
/**
 * Picks one member by its tag, so a function for a single operation can name its exact settings:
 * Operation<"trim"> has fast, but no factor. An unknown name is a type error.
 */
export type Operation<Name extends MediaOperation["operation"]> = Extract<
  MediaOperation,
  { operation: Name }
>;

/**
 * The operation is nested under edit, which leaves the outer object a plain one with output beside
 * it. An omitted output is filled in, so it is a string after parsing. Where the file may go is
 * told to the model in the description; the schema accepts any string.
 */
export const editMediaInput = z.object({
  edit: mediaOperationSchema.describe("The operation and its settings"),
  output: z
    .string()
    .default("")
    .describe(
      "Workspace path for the new file, under assets/ and not existing yet (a folder for frames). Empty picks a name next to the source's kind, e.g. assets/video/intro-trim.mp4.",
    ),
});

/**
 * A name added here also needs its explanation in the description of checks below, which is
 * written by hand.
 */
const ANALYSIS_CHECKS = ["silence", "scenes", "loudness", "waveform", "contact_sheet"] as const;

/**
 * At least one check must be named, and repeated names pass. The thresholds are filled in even for
 * checks that weren't asked for: with checks ["loudness"] the result still holds silenceDb -35,
 * minSilence 0.4, sceneThreshold 10 and frames 12.
 */
export const analyzeInput = z.object({
  path: path.describe("Workspace path of a video or audio file"),
  checks: z
    .array(z.enum(ANALYSIS_CHECKS))
    .min(1)
    .describe(
      "silence: quiet stretches; scenes: cut times; loudness: LUFS and true peak; waveform: a picture of the sound; contact_sheet: a grid of frames",
    ),
  silenceDb: between(-90, -10).default(-35).describe("Below this level counts as silence"),
  minSilence: between(0.05, 10).default(0.4).describe("Shortest silence to report, in seconds"),
  sceneThreshold: between(1, 100).default(10).describe("Scene-change sensitivity; lower finds more cuts"),
  frames: between(2, 30).int().default(12).describe("Frames in the contact sheet"),
});

/** With the defaults filled in. */
export type AnalysisSettings = Omit<z.output<typeof analyzeInput>, "path">;

/**
 * Turns the picture of input 0 grey and maps the result. It has neither -i nor an output path,
 * since those come from the other fields. JSON.stringify puts it in the description as a quoted
 * list, which shows that an option and its value are separate items.
 */
const EXAMPLE_ARGS = ["-filter_complex", "[0:v]hue=s=0[v]", "-map", "[v]", "-c:v", "libx264", "-crf", "18"];

/**
 * An input's position is its number: with ["a.mp4", "b.wav"], the label 1:a means the sound of
 * b.wav. Reordering the list therefore changes what the arguments refer to. Unlike in
 * editMediaInput, output has no default and must be given.
 */
export const runFfmpegInput = z.object({
  inputs: z
    .array(path)
    .min(1)
    .max(20)
    .describe("Workspace paths, in order; they are inputs 0, 1, 2… in maps and filter labels"),
  args: z
    .array(z.string())
    .max(200)
    .describe(
      `Everything between the inputs and the output, one argument per item, e.g. ${JSON.stringify(EXAMPLE_ARGS)}`,
    ),
  output: path.describe("Workspace path for the one new file, under assets/, not existing yet"),
  reason: z.string().default("").describe("One line on what this does, for the chat"),
});
