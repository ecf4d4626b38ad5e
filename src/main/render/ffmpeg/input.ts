import { existsSync } from "node:fs";
import { assertRegularFile } from "../../../shared/workspace/regular-file.ts";

/**
 * Formats that hold their own content. ffmpeg goes by a file's content, not its name, and formats that list other
 * files or addresses (hls, dash, concat, imf, sdp) would have it read those.
 */
const SELF_CONTAINED = [
  "mov,matroska,avi,asf,flv,mpeg,mpegts,mxf,nut,ogg,dv,ivf,h264,hevc,m4v,mpegvideo,yuv4mpegpipe",
  "wav,w64,aiff,caf,au,mp3,aac,flac,ac3,eac3,dts,amr,ape,wv",
  "image2,gif,apng,ico,mjpeg,png_pipe,jpeg_pipe,jpegxl_pipe,webp_pipe,webp_anim,gif_pipe,bmp_pipe,tiff_pipe,svg_pipe,ppm_pipe,pgm_pipe",
  "srt,webvtt,ass",
].join(",");

/**
 * The arguments that make a file an input of ffmpeg or ffprobe, in place of `"-i", file`. The program then reads that
 * file alone, and fails on a playlist. Options of this input (`-ss`, `-t`, `-loop`) go before them. Throws for a pipe
 * or a device, on which the program would wait for ever; a missing file is left for the program to report.
 *
 * The list of formats takes most of their length. A command with many inputs names the `format` of each, as a probe has
 * told it.
 */
export function inputArgs(file: string, format = SELF_CONTAINED): string[] {
  if (existsSync(file)) assertRegularFile(file);
  const alone = LOOKS_LIKE_SEQUENCE.test(file) ? ["-f", "image2", "-pattern_type", "none"] : [];
  return ["-protocol_whitelist", "file", "-format_whitelist", format, ...alone, "-i", file];
}

/** ffmpeg takes a picture's path with "%d" in it for the pattern of a numbered sequence. */
const LOOKS_LIKE_SEQUENCE = /%\d*d.*\.(png|jpe?g|webp|bmp|tiff?)$/i;
