import { kindOfExt } from "../../../../shared/media/edit-formats.ts";
import type { Operation } from "../../../../shared/media/edit-requests.ts";
import { inputArgs, KEEP_TIMES } from "../../../render/ffmpeg/index.ts";
import { nameOf, needAudio, pictureOf } from "../inputs.ts";
import { OperationError } from "../operation-error.ts";
import {
  chain,
  even,
  encodable,
  short,
  slice,
  when,
  withoutPalette,
  type Build,
  type BuildContext,
} from "./arguments.ts";
import { encodeArgs } from "./encoders.ts";

export function convert(op: Operation<"convert">, context: BuildContext): Build {
  const { source, ext, output } = context;
  const cut = slice(op, source);
  if (op.codec === "prores" && ext !== "mov") throw new OperationError("ProRes goes in a .mov file.");
  const kind = kindOfExt(ext);
  if (kind === "audio") needAudio(source);
  if (kind === "image" && !pictureOf(source)) throw new OperationError(`${nameOf(source)} has no picture.`);
  if (kind === "video" && !source.info.hasVideo) {
    throw new OperationError(`${nameOf(source)} has no moving picture; use still_to_video for an image.`);
  }
  const encoding =
    ext === "gif"
      ? gif(op, context)
      : ext === "webp" && source.info.hasVideo
        ? animatedWebp(op)
        : plain(op, context);
  return {
    passes: [[...cut.before, ...inputArgs(source.abs), ...cut.after, ...encoding, output]],
    duration: cut.length,
  };
}

function gif({ fps = 12, width = 480 }: Operation<"convert">, { source }: BuildContext): string[] {
  const filters = [
    ...when(source.info.hasVideo, `fps=${short(fps)}`), // It would drop the one frame of a still.
    `scale=${width}:-1:flags=lanczos`,
    "split[a][b];[a]palettegen=stats_mode=diff[p];[b][p]paletteuse=dither=bayer:bayer_scale=4",
  ];
  return [...chain("-vf", filters), "-loop", "0", "-an"];
}

const WEBP_QUALITY = { high: "85", medium: "70", small: "50" };

const animatedWebp = ({ fps = 15, width, quality }: Operation<"convert">): string[] => [
  ...chain("-vf", [`fps=${short(fps)}`, ...when(width, `scale=${width}:-1:flags=lanczos`)]),
  ...["-c:v", "libwebp", "-loop", "0", "-q:v", WEBP_QUALITY[quality], "-an", "-f", "webp"],
];

function plain({ fps, width, quality, codec }: Operation<"convert">, context: BuildContext): string[] {
  const { source, ext } = context;
  const kind = kindOfExt(ext);
  const filters = [
    ...encodable(context),
    ...(fps && kind === "video" ? [`fps=${short(fps)}`] : []),
    ...(width && kind !== "audio"
      ? [...withoutPalette(source), `scale=${even(width)}:-2:flags=lanczos`]
      : []),
  ];
  return [
    ...chain("-vf", filters),
    ...(kind === "audio" ? chain("-af", [KEEP_TIMES]) : []),
    ...encodeArgs(ext, { video: true, audio: source.info.hasAudio, quality, codec }),
  ];
}
