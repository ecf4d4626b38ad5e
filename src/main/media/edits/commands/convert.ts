import { kindOfExt } from "../../../../shared/media/edit-formats.ts";
import type { Operation } from "../../../../shared/media/edit-requests.ts";
import { nameOf, needAudio, pictureOf } from "../inputs.ts";
import { OperationError } from "../operation-error.ts";
import { chain, even, short, when, type Build, type BuildContext } from "./arguments.ts";
import { open, screenFilters, slice } from "./read.ts";
import { edit, writtenPicture } from "./write.ts";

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
  const { fps, width, quality, codec } = op;
  const animation =
    ext === "gif" ? gif(op, context) : ext === "webp" && source.info.hasVideo && webp(op, context);
  if (animation) return { passes: [[...open(source, cut), ...animation, output]], duration: cut.length };
  const video = [
    ...when(fps && kind === "video", `fps=${short(fps ?? 0)}`),
    ...when(width, `scale=${even(width ?? 0)}:-2:flags=lanczos`),
  ];
  return { passes: [edit(context, { cut, video, still: true, quality, codec })], duration: cut.length };
}

function gif({ fps = 12, width = 480 }: Operation<"convert">, { source }: BuildContext): string[] {
  const filters = [
    ...when(source.info.hasVideo, `fps=${short(fps)}`), // It would drop the one frame of a still.
    ...screenFilters(source),
    `scale=${width}:-1:flags=lanczos`,
    "split[a][b];[a]palettegen=stats_mode=diff[p];[b][p]paletteuse=dither=bayer:bayer_scale=4",
  ];
  return [...chain("-vf", filters), "-loop", "0", "-an"];
}

const WEBP_QUALITY = { high: "85", medium: "70", small: "50" };

function webp({ fps = 15, width, quality }: Operation<"convert">, context: BuildContext): string[] {
  const filters = [
    `fps=${short(fps)}`,
    ...screenFilters(context.source),
    ...when(width, `scale=${width}:-1:flags=lanczos`),
    ...writtenPicture(context),
  ];
  return [
    ...chain("-vf", filters),
    ...["-c:v", "libwebp", "-loop", "0", "-q:v", WEBP_QUALITY[quality], "-an", "-f", "webp"],
  ];
}
