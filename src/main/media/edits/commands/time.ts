/** Operations on the course of time. They work on video and on audio alike. */
import type { Operation } from "../../../../shared/media/edit-requests.ts";
import { inputArgs, KEEP_TIMES, tempo } from "../../../render/ffmpeg/index.ts";
import { nameOf, needDuration } from "../inputs.ts";
import { OperationError } from "../operation-error.ts";
import { chain, short, when, type Build, type BuildContext } from "./arguments.ts";
import { open, pictureFilters, rateOf, slice, wholeLength } from "./read.ts";
import { audioCodec, edit, keepsFormat, videoCodec, writtenPicture, writtenSound } from "./write.ts";

export function trim(op: Operation<"trim">, context: BuildContext): Build {
  const { source, ext, output } = context;
  const cut = slice(op, source);
  if (op.fast && !keepsFormat(context)) {
    throw new OperationError(
      "fast trims keep the source format; leave output's extension as the source's, or drop fast.",
    );
  }
  // Only a .mov file takes a copy of a camera's timecode and data tracks.
  const copy = ["-map", "0", ...when(ext !== "mov", "-dn"), "-c", "copy", "-avoid_negative_ts", "make_zero"];
  return {
    passes: [op.fast ? [...open(source, cut), ...copy, output] : edit(context, { cut })],
    duration: cut.length,
  };
}

export function speed({ factor }: Operation<"speed">, context: BuildContext): Build {
  const { duration } = context.source.info;
  const filters = {
    // From version 7 on, ffmpeg forgets the frame rate behind `setpts`, and would drop frames to one that it guesses.
    video: [`setpts=PTS/${short(factor)}`, `fps=${short(rateOf(context.source))}:start_time=0`],
    audio: tempo(factor),
  };
  return { passes: [edit(context, filters)], duration: duration && duration / factor };
}

const LONGEST_REVERSE_SECONDS = 60;

export function reverse(context: BuildContext): Build {
  const duration = needDuration(context.source);
  if (duration > LONGEST_REVERSE_SECONDS) {
    throw new OperationError(
      "reverse holds every frame in memory, so it is limited to 60 seconds. Trim the clip first.",
    );
  }
  const whole = wholeLength(duration, rateOf(context.source));
  const filters = { video: [...whole.video, "reverse"], audio: [...whole.audio, "areverse"] };
  return { passes: [edit(context, filters)], duration };
}

export function fade({ fadeIn, fadeOut, target, color }: Operation<"fade">, context: BuildContext): Build {
  const { source } = context;
  const duration = needDuration(source);
  if (fadeIn <= 0 && fadeOut <= 0) throw new OperationError("Give fadeIn and/or fadeOut in seconds.");
  // Compared as they are written: 0.1 + 0.2 is more than 0.3 in floating point.
  if (Number(short(fadeIn + fadeOut)) > duration) {
    throw new OperationError(
      `The fades (${fadeIn + fadeOut}s) are longer than the clip (${short(duration)}s).`,
    );
  }
  const fades = [
    ...when(fadeIn > 0, `t=in:st=0:d=${short(fadeIn)}`),
    ...when(fadeOut > 0, `t=out:st=${short(duration - fadeOut)}:d=${short(fadeOut)}`),
  ];
  const video = when(
    source.info.hasVideo && target !== "audio",
    ...fades.map((one) => `fade=${one}:color=${color}`),
  );
  const audio = when(source.info.hasAudio && target !== "video", ...fades.map((one) => `afade=${one}`));
  if (video.length + audio.length === 0) {
    throw new OperationError(`${nameOf(source)} has no ${target === "video" ? "picture" : "sound"} to fade.`);
  }
  return { passes: [edit(context, { video, audio })], duration };
}

export function loop(op: Operation<"loop">, context: BuildContext): Build {
  const length = needDuration(context.source);
  if (!op.count && !op.duration) throw new OperationError("Give count (total plays) or duration (seconds).");
  const duration = op.duration ?? length * op.count!;
  const repeats = op.duration ? -1 : op.count! - 1;
  const { source, ext, output, workFile, seeThrough } = context;
  const repeat = { before: ["-stream_loop", `${repeats}`], after: ["-t", short(duration)] };
  if (!source.info.hasVideo || !source.info.hasAudio)
    return { passes: [edit(context, { cut: repeat })], duration };

  // ffmpeg begins the next turn where the sound has ended. So one turn is made first, with both of one length.
  const whole = wholeLength(length, rateOf(source));
  const turn = [
    ...open(source),
    ...chain("-vf", [...pictureFilters(source), ...whole.video, ...writtenPicture(context)]),
    ...chain("-af", [KEEP_TIMES, ...whole.audio, ...writtenSound(ext)]),
    // A NUT file has exact times, and Matroska what makes a WebM see-through.
    ...[...videoCodec(context), "-c:a", "pcm_s16le", "-f", seeThrough ? "matroska" : "nut", workFile],
  ];
  const copied = [
    "-c:v",
    "copy",
    ...audioCodec(ext),
    ...when(ext !== "webm" && ext !== "mkv", "-movflags", "+faststart"),
  ];
  return {
    passes: [turn, [...repeat.before, ...inputArgs(workFile), ...repeat.after, ...copied, output]],
    duration,
  };
}
