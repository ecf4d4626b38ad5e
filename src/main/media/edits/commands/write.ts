import { kindOfExt } from "../../../../shared/media/edit-formats.ts";
import type { Operation } from "../../../../shared/media/edit-requests.ts";
import { AAC_ARGS, H264_ARGS } from "../../../render/ffmpeg/index.ts";
import { nameOf, pictureOf } from "../inputs.ts";
import { OperationError } from "../operation-error.ts";
import { chain, encodable, keepsFormat, when, type BuildContext } from "./arguments.ts";

type Encoding = Partial<Pick<Operation<"convert">, "quality" | "codec">>;

/** A picture made from cover art would keep that mark, and no video file takes it as its picture. */
const NOT_A_COVER = ["-disposition:v", "default"];

const CRF = {
  vp9: { high: "24", medium: "32", small: "40" },
  hevc: { high: "20", medium: "26", small: "30" },
  h264: { medium: "23", small: "28" },
};

export function videoCodec(ext: string, { quality = "high", codec }: Encoding = {}): readonly string[] {
  const playable = ["-pix_fmt", "yuv420p"];
  if (ext === "webm")
    return ["-c:v", "libvpx-vp9", "-crf", CRF.vp9[quality], "-b:v", "0", "-row-mt", "1", ...playable];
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
  ext: string,
  { video = false, audio = false, ...encoding }: { video?: boolean; audio?: boolean } & Encoding = {},
): string[] {
  const isJpeg = ext === "jpg" || ext === "jpeg";
  switch (kindOfExt(ext)) {
    case "image":
      // With "-update" the path is a name, not a pattern.
      return ["-frames:v", "1", "-an", ...when(isJpeg, "-q:v", "2"), ...when(ext !== "gif", "-update", "1")];
    case "audio":
      return ["-vn", "-sn", "-dn", ...audioCodec(ext)];
    default:
      return [
        ...(video ? [...videoCodec(ext, encoding), ...NOT_A_COVER] : ["-vn"]),
        ...(audio ? audioCodec(ext, encoding.codec === "prores") : ["-an"]),
        "-sn",
        "-dn",
        ...when(["mp4", "mov", "m4v"].includes(ext), "-movflags", "+faststart"),
      ];
  }
}

/** The end of a command that writes the streams that the source has, each through its filters. */
export function encodeAsSource(
  context: BuildContext,
  filters: { video?: string[]; audio?: string[] } = {},
): string[] {
  const { source, ext, output } = context;
  const { hasVideo: video, hasAudio: audio } = source.info;
  if (!video && !audio)
    throw new OperationError(`${nameOf(source)} has no moving picture; use still_to_video for an image.`);
  return [
    ...(video ? chain("-vf", [...encodable(context), ...(filters.video ?? [])]) : []),
    ...(audio ? chain("-af", filters.audio ?? []) : []),
    ...encodeArgs(ext, { video, audio }),
    output,
  ];
}

/** Passes the source's picture on unchanged: copied where the output's container takes it, else encoded. */
export function keepPicture(context: BuildContext): string[] {
  const { source, ext } = context;
  const canCopy = keepsFormat(context) || (ext !== "webm" && pictureOf(source)?.codec === "h264");
  // The capital V leaves out cover images.
  return [
    "-map",
    "0:V:0",
    ...(canCopy ? ["-c:v", "copy"] : [...chain("-vf", encodable(context)), ...videoCodec(ext)]),
  ];
}
