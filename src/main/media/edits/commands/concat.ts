import type { Operation } from "../../../../shared/media/edit-requests.ts";
import { REC709 } from "../../../background/video-io/index.ts";
import { KEEP_TIMES } from "../../../render/ffmpeg/index.ts";
import { needDuration, pictureOf } from "../inputs.ts";
import { OperationError } from "../operation-error.ts";
import { even, short, when, type Build, type BuildContext } from "./arguments.ts";
import { open, rateOf, screenFilters, STEREO, wholeLength } from "./read.ts";
import { encodeArgs } from "./write.ts";

/** Joins clips, or sounds, after bringing all of them to one size, frame rate and sound format. */
export function concat(op: Operation<"concat">, context: BuildContext): Build {
  const { inputs, source, output, seeThrough } = context;
  const video = source.info.hasVideo;
  const audio = inputs.some(({ info }) => info.hasAudio);
  if (inputs.some(({ info }) => info.hasVideo !== video)) {
    throw new OperationError(
      "concat joins all video or all audio files; convert stills with still_to_video first.",
    );
  }
  const durations = inputs.map(needDuration);
  const overlap = op.transition ? op.transitionSeconds : 0;
  if (durations.some((duration) => duration <= overlap)) {
    throw new OperationError(`Every clip must be longer than the ${overlap}s transition.`);
  }

  const { width = 0, height = 0 } = pictureOf(source) ?? {};
  const shownWidth = Math.round(width * (source.footage?.pixelAspect ?? 1));
  const box = `${even(op.width ?? shownWidth)}:${even(op.height ?? height)}`;
  const [format, border] = seeThrough ? ["yuva420p", ":color=black@0"] : ["yuv420p", ""];
  // Clips are placed by their lengths, so a sound or picture that ends early is drawn out to its clip's.
  const statements = inputs.flatMap((input, index) => {
    const whole = wholeLength(durations[index]!, op.fps ?? rateOf(source));
    const sound = input.info.hasAudio
      ? [`[${index}:a]${STEREO}`, KEEP_TIMES, ...whole.audio]
      : ["anullsrc=r=48000:cl=stereo", `atrim=0:${short(durations[index]!)}`];
    const picture = [
      ...screenFilters(input),
      // On black, or what had been made invisible would come back.
      ...when(input.footage?.alpha && !seeThrough, "format=gbrap,premultiply=inplace=1"),
      `scale=${box}:force_original_aspect_ratio=decrease:flags=lanczos`,
      ...when(seeThrough, "format=yuva420p"),
      `pad=${box}:(ow-iw)/2:(oh-ih)/2${border},setsar=1`,
      ...whole.video,
      ...[REC709, `format=${format}`, "settb=AVTB"],
    ];
    return [
      ...when(audio, `${sound.join(",")}[a${index}]`),
      ...when(video, `[${index}:V:0]${picture.join(",")}[v${index}]`),
    ];
  });

  const streams = [...when(video, "v"), ...when(audio, "a")];
  if (overlap) statements.push(...transitions(op, durations, streams));
  else {
    const labels = (name: string | number) => streams.map((stream) => `[${stream}${name}]`).join("");
    const all = inputs.map((_, index) => labels(index)).join("");
    statements.push(`${all}concat=n=${inputs.length}:v=${Number(video)}:a=${Number(audio)}${labels("out")}`);
  }
  const pass = [
    ...inputs.flatMap((input) => open(input)),
    ...["-filter_complex", statements.join(";"), ...streams.flatMap((stream) => ["-map", `[${stream}out]`])],
    ...[...encodeArgs(context, { video, audio }), output],
  ];
  return { passes: [pass], duration: sum(durations) - overlap * (inputs.length - 1) };
}

/** Fades each clip into all that came before it. */
function transitions(
  { transition, transitionSeconds }: Operation<"concat">,
  durations: readonly number[],
  streams: readonly string[],
): string[] {
  return durations.flatMap((_, step) => {
    if (step === 0) return [];
    const offset = sum(durations.slice(0, step)) - step * transitionSeconds;
    const length = short(transitionSeconds);
    const [from, to] = [
      step === 1 ? "0" : `x${step - 1}`,
      step === durations.length - 1 ? "out" : `x${step}`,
    ];
    return streams.map((stream) => {
      const filter =
        stream === "v"
          ? `xfade=transition=${transition}:duration=${length}:offset=${short(offset)}`
          : `acrossfade=d=${length}`;
      return `[${stream}${from}][${stream}${step}]${filter}[${stream}${to}]`;
    });
  });
}

const sum = (values: readonly number[]): number => values.reduce((total, value) => total + value, 0);
