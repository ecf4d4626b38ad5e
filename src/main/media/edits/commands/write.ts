/** How every operation writes its result. */
import { extOf, kindOfExt } from "../../../../shared/media/edit-formats.ts";
import type { Operation } from "../../../../shared/media/edit-requests.ts";
import { REC709 } from "../../../background/video-io/index.ts";
import { AAC_ARGS, H264_ARGS, KEEP_TIMES } from "../../../render/ffmpeg/index.ts";
import { nameOf, pictureOf } from "../inputs.ts";
import { OperationError } from "../operation-error.ts";
import { chain, when, type BuildContext } from "./arguments.ts";
import { open, pictureFilters, screenFilters, type Cut } from "./read.ts";

type Encoding = Partial<Pick<Operation<"convert">, "quality" | "codec">>;

/** A picture made from cover art would keep that mark, and no video file takes it as its picture. */
const NOT_A_COVER = ["-disposition:v", "default"];

const CRF = {
  vp9: { high: "24", medium: "32", small: "40" },
  hevc: { high: "20", medium: "26", small: "30" },
  h264: { medium: "23", small: "28" },
};

export function videoCodec(
  { ext, seeThrough }: Pick<BuildContext, "ext" | "seeThrough">,
  { quality = "high", codec }: Encoding = {},
): readonly string[] {
  const playable = ["-pix_fmt", "yuv420p"];
  const vp9 = ["-c:v", "libvpx-vp9", "-crf", CRF.vp9[quality], "-b:v", "0", "-row-mt", "1"];
  if (seeThrough) {
    if (ext === "webm" || (ext === "mkv" && !codec))
      return [...vp9, "-auto-alt-ref", "0", "-pix_fmt", "yuva420p"];
    if (ext === "mov" && (!codec || codec === "prores"))
      return ["-c:v", "prores_ks", "-profile:v", "4", "-pix_fmt", "yuva444p10le"];
    throw new OperationError(
      `${nameOf(seeThrough)} is see-through, and would turn opaque. Choose an output that ends in .webm or .mov, and no codec.`,
    );
  }
  if (ext === "webm") return [...vp9, ...playable];
  if (codec === "prores") return ["-c:v", "prores_ks", "-profile:v", "3", "-pix_fmt", "yuv422p10le"];
  if (codec === "hevc") return ["-c:v", "libx265", ...playable, "-crf", CRF.hevc[quality], "-tag:v", "hvc1"];
  return quality === "high" ? H264_ARGS : ["-c:v", "libx264", ...playable, "-crf", CRF.h264[quality]];
}

export function audioCodec(ext: string, isProRes = false): readonly string[] {
  if (isProRes || ext === "wav") return ["-c:a", "pcm_s16le"];
  if (ext === "webm" || ext === "ogg") return ["-c:a", "libopus", "-b:a", "160k"];
  if (ext === "mp3") return ["-c:a", "libmp3lame", "-q:a", "2"];
  return ext === "flac" ? ["-c:a", "flac"] : AAC_ARGS;
}

/** The encoders for an output's extension. Only in a video file do `video` and `audio` choose the streams. */
export function encodeArgs(
  context: Pick<BuildContext, "ext" | "seeThrough">,
  { video = false, audio = false, ...encoding }: { video?: boolean; audio?: boolean } & Encoding = {},
): string[] {
  const { ext } = context;
  const isJpeg = ext === "jpg" || ext === "jpeg";
  switch (kindOfExt(ext)) {
    case "image":
      // With "-update" the path is a name, not a pattern.
      return ["-frames:v", "1", "-an", ...when(isJpeg, "-q:v", "2"), ...when(ext !== "gif", "-update", "1")];
    case "audio":
      return ["-vn", "-sn", "-dn", ...audioCodec(ext)];
    default:
      return [
        ...(video ? [...videoCodec(context, encoding), ...NOT_A_COVER] : ["-vn"]),
        ...(audio ? audioCodec(ext, encoding.codec === "prores") : ["-an"]),
        "-sn",
        "-dn",
        ...when(["mp4", "mov", "m4v"].includes(ext), "-movflags", "+faststart"),
      ];
  }
}

/** The last filters of a picture: they give it the size and the colours that its format has. */
export function writtenPicture({ source, ext }: Pick<BuildContext, "source" | "ext">): string[] {
  if (kindOfExt(ext) !== "video") {
    // These formats have one matrix, and name none.
    const range = { jpg: "full", jpeg: "full", webp: "limited" }[ext];
    return when(range, `scale=out_color_matrix=bt601:out_range=${range}`);
  }
  // Footage in YUV keeps its colours, which its frames name: bringing others to them takes longer than the encoder.
  const isYuv = /^(yuv|nv)/.test(pictureOf(source)?.pixelFormat ?? "");
  return [...when(ext !== "webm", "crop=trunc(iw/2)*2:trunc(ih/2)*2:0:0"), ...when(!isYuv, REC709)];
}

/** The last filters of a sound. The encoder of Opus refuses the layout that most films with surround sound have. */
export const writtenSound = (ext: string): string[] =>
  when(ext === "webm" || ext === "ogg", "aformat=channel_layouts=mono|stereo|3.0|quad|5.0|5.1|6.1|7.1");

interface Edit extends Encoding {
  cut?: Cut;
  /** What happens to the picture and the sound. */
  video?: readonly string[];
  audio?: readonly string[];
  /** Also a still, or cover art, is a picture to be written. */
  still?: boolean;
  /** Further options for the output. */
  options?: readonly string[];
}

/** A run that reads the source, and writes the streams that it has and the output takes. */
export function edit(
  context: BuildContext,
  { cut, video = [], audio = [], still, options = [], ...encoding }: Edit = {},
): string[] {
  const { source, ext, output } = context;
  const { hasVideo, hasAudio } = source.info;
  const kind = kindOfExt(ext);
  const has = {
    video: kind !== "audio" && (hasVideo || Boolean(still)),
    audio: kind !== "image" && hasAudio,
  };
  if (!has.video && !has.audio)
    throw new OperationError(`${nameOf(source)} has no moving picture; use still_to_video for an image.`);
  const read = kind === "image" ? screenFilters : pictureFilters;
  return [
    ...open(source, cut),
    ...(has.video ? chain("-vf", [...read(source), ...video, ...writtenPicture(context)]) : []),
    ...(has.audio ? chain("-af", [KEEP_TIMES, ...audio, ...writtenSound(ext)]) : []),
    ...[...encodeArgs(context, { ...has, ...encoding }), ...options, output],
  ];
}

export const keepsFormat = ({ source, ext }: Pick<BuildContext, "source" | "ext">): boolean =>
  extOf(source.abs) === ext;

/** Whether the output's container takes the source's picture as it is. */
export const canCopyPicture = (context: Pick<BuildContext, "source" | "ext">): boolean =>
  keepsFormat(context) || (context.ext !== "webm" && pictureOf(context.source)?.codec === "h264");

/** Passes the source's picture on unchanged: copied where that is possible, else encoded. */
export function keepPicture(context: BuildContext): string[] {
  const { source } = context;
  // The capital V leaves out cover images.
  return [
    "-map",
    "0:V:0",
    ...(canCopyPicture(context)
      ? ["-c:v", "copy"]
      : [...chain("-vf", [...pictureFilters(source), ...writtenPicture(context)]), ...videoCodec(context)]),
  ];
}
