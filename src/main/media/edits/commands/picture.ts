/** Operations on a file's picture. */
import path from "node:path";
import { clamp } from "../../../../shared/base/numbers.ts";
import { kindOfExt } from "../../../../shared/media/edit-formats.ts";
import type { Operation } from "../../../../shared/media/edit-requests.ts";
import { REC709, REC709_NAMES } from "../../../background/video-io/index.ts";
import { nameOf, needVideo, pictureOf } from "../inputs.ts";
import { OperationError } from "../operation-error.ts";
import { chain, even, filterValue, short, when, type Build, type BuildContext } from "./arguments.ts";
import { open, pictureFilters, screenFilters, squarePixels } from "./read.ts";
import { edit, encodeArgs, writtenPicture } from "./write.ts";

const ROTATIONS = { 0: [], 90: ["transpose=clock"], 180: ["hflip", "vflip"], 270: ["transpose=cclock"] };
const FLIPS = { none: [], horizontal: ["hflip"], vertical: ["vflip"] };

export function transform(op: Operation<"transform">, context: BuildContext): Build {
  const { source, ext } = context;
  const picture = pictureOf(source);
  if (!picture) throw new OperationError(`${nameOf(source)} has no picture to transform.`);
  if (op.crop && (op.crop.width > picture.width || op.crop.height > picture.height)) {
    throw new OperationError(
      `The crop is larger than ${nameOf(source)} (${picture.width}×${picture.height}).`,
    );
  }
  const shaping = [...aspectFilters(op), ...ROTATIONS[op.rotate], ...FLIPS[op.flip], ...fitFilters(op)];
  if (!op.crop && shaping.length === 0)
    throw new OperationError("transform needs at least one of crop, aspect, rotate, flip, width, or height.");
  // The crop is given in the source's own pixels.
  const video = [...cropFilters(op), ...squarePixels(source), ...shaping];
  const duration = kindOfExt(ext) === "video" ? source.info.duration : null;
  return { passes: [edit(context, { video, still: true })], duration };
}

const cropFilters = ({ crop }: Operation<"transform">): string[] =>
  crop ? [`crop=${crop.width}:${crop.height}:${crop.x}:${crop.y}`] : [];

function aspectFilters({ crop, aspect, anchor }: Operation<"transform">): string[] {
  if (crop || !aspect) return [];
  const [across = 0, down = 0] = aspect.split(":").map(Number);
  if (!across || !down) throw new OperationError(`${aspect} isn't an aspect ratio. Use one such as 9:16.`);
  const ratio = short(across / down);
  const x = anchor === "left" ? "0" : anchor === "right" ? "iw-ow" : "(iw-ow)/2";
  const y = anchor === "top" ? "0" : anchor === "bottom" ? "ih-oh" : "(ih-oh)/2";
  return [`crop=w=trunc(min(iw\\,ih*${ratio})/2)*2:h=trunc(min(ih\\,iw/${ratio})/2)*2:x=${x}:y=${y}`];
}

type Fitting = Pick<Operation<"transform">, "width" | "height" | "fit"> & { padColor?: string };

function fitFilters({ width, height, fit, padColor = "black" }: Fitting): string[] {
  if (!width && !height) return [];
  const box = `${width ? even(width) : -2}:${height ? even(height) : -2}`;
  if (!width || !height || fit === "stretch") return [`scale=${box}:flags=lanczos`, "setsar=1"];
  if (fit === "cover")
    return [`scale=${box}:force_original_aspect_ratio=increase:flags=lanczos`, `crop=${box}`, "setsar=1"];
  const color = padColor.replace(/^#?(?=[\da-f]{6}$)/i, "0x");
  return [
    `scale=${box}:force_original_aspect_ratio=decrease:flags=lanczos`,
    `pad=${box}:(ow-iw)/2:(oh-ih)/2:color=${color}`,
    "setsar=1",
  ];
}

export function frames(
  { times, every, maxFrames, format }: Operation<"frames">,
  { source, output }: BuildContext,
): Build {
  needVideo(source, "frames");
  const context = { source, ext: format };
  const filters = [...screenFilters(source), ...writtenPicture(context)];
  if (times?.length) {
    const passes = times.slice(0, maxFrames).map((time, index) => {
      const name = `frame-${String(index + 1).padStart(3, "0")}-${short(time).replace(".", "_")}s.${format}`;
      // With the format, ffmpeg from version 7 on ends in good order where no frame follows a seek.
      const jpeg = when(format === "jpg", "-pix_fmt", "yuvj420p");
      return [
        ...open(source, { before: ["-ss", short(time)], after: chain("-vf", filters) }),
        ...[...encodeArgs(context), ...jpeg, path.join(output, name)],
      ];
    });
    return { passes, duration: null };
  }
  const { duration } = source.info;
  const interval = every ?? Math.max(1, (duration ?? 10) / 10);
  const pattern = path.join(output.replaceAll("%", "%%"), `frame-%03d.${format}`);
  const encoding = ["-frames:v", `${maxFrames}`, ...when(format === "jpg", "-q:v", "2"), "-an"];
  const steps = chain("-vf", [`fps=1/${short(interval)}`, ...filters]);
  return { passes: [[...open(source), ...steps, ...encoding, pattern]], duration };
}

export function stillToVideo(op: Operation<"still_to_video">, context: BuildContext): Build {
  const { source, output } = context;
  const picture = pictureOf(source);
  if (!picture) throw new OperationError(`${nameOf(source)} isn't an image.`);
  const [width, height] = [even(op.width ?? picture.width), even(op.height ?? picture.height)];
  const count = Math.max(1, Math.round(op.duration * op.fps));
  const fps = short(op.fps);
  const moves = op.motion !== "none";
  const finer = clamp(7680 / width, 1, 4);
  const filters = [
    "trim=end_frame=1",
    ...screenFilters(source),
    ...fitFilters({ width, height, fit: "cover" }),
    REC709,
    "format=yuv420p",
    // zoompan moves by whole pixels, which would shake at the output's own size.
    ...when(moves, `scale=${Math.round(finer * width)}:${Math.round(finer * height)}:flags=lanczos`),
    // The input option "-loop" exists only for some image formats: not for GIFs, nor for cover art.
    `loop=loop=-1:size=1,settb=AVTB,setpts=N/${fps}/TB`,
    ...when(
      moves,
      `zoompan=${cameraMove(op.motion, count)}:d=1:s=${width}x${height}:fps=${fps}`,
      REC709_NAMES,
    ),
  ];
  const encoding = ["-r", fps, "-frames:v", `${count}`, ...encodeArgs(context, { video: true })];
  // x264 would hold gigabytes of frames that are as large as a photo.
  const isLarge = width * height > 3840 * 2160 && context.ext !== "webm";
  encoding.push(...when(isLarge, "-rc-lookahead", "10", "-threads", "4"));
  return {
    passes: [[...open(source), ...chain("-vf", filters), ...encoding, output]],
    duration: op.duration,
  };
}

function cameraMove(motion: Operation<"still_to_video">["motion"], frameCount: number): string {
  const progress = `on/${frameCount}`;
  const zoom =
    motion === "zoom_in" ? `1+0.15*${progress}` : motion === "zoom_out" ? `1.15-0.15*${progress}` : "1.15";
  const across = motion === "pan_left" ? `(1-${progress})` : motion === "pan_right" ? progress : "0.5";
  return `z='${zoom}':x='(iw-iw/zoom)*${across}':y='ih/2-(ih/zoom/2)'`;
}

export function stabilize({ smoothing }: Operation<"stabilize">, context: BuildContext): Build {
  const { source, output, workFile, seeThrough } = context;
  needVideo(source, "stabilize");
  if (seeThrough)
    throw new OperationError(`${nameOf(source)} is see-through, and stabilize would lose that.`);
  const motion = filterValue(workFile);
  // Both passes must see the same picture, in a format that the stabiliser reads.
  const read = (filters: string) => [
    ...open(source),
    ...chain("-vf", [...pictureFilters(source), ...writtenPicture(context), "format=yuv420p", filters]),
  ];
  const passes = [
    [...read(`vidstabdetect=shakiness=6:accuracy=15:result=${motion}`), "-f", "null", "-"],
    [
      ...read(
        `vidstabtransform=input=${motion}:smoothing=${smoothing}:optzoom=1:interpol=bicubic,unsharp=5:5:0.6:3:3:0.3`,
      ),
      ...[...encodeArgs(context, { video: true, audio: source.info.hasAudio }), output],
    ],
  ];
  return { passes, duration: source.info.duration };
}
