import { extOf } from "../../../../shared/media/edit-formats.ts";
import type { MediaOperation } from "../../../../shared/media/edit-requests.ts";
import type { Build, BuildContext } from "./arguments.ts";
import { concat } from "./concat.ts";
import { convert } from "./convert.ts";
import { frames, stabilize, stillToVideo, transform } from "./picture.ts";
import { audioClean, extractAudio, removeAudio, replaceAudio } from "./sound.ts";
import { fade, loop, reverse, speed, trim } from "./time.ts";

/** Returns the ffmpeg runs of an operation, after checking it against what its inputs hold. Runs nothing. */
export function buildOperation(op: MediaOperation, files: Omit<BuildContext, "source" | "ext">): Build {
  const context = { ...files, source: files.inputs[0]!, ext: extOf(files.output) };
  switch (op.operation) {
    case "trim":
      return trim(op, context);
    case "extract_audio":
      return extractAudio(op, context);
    case "remove_audio":
      return removeAudio(context);
    case "replace_audio":
      return replaceAudio(op, context);
    case "concat":
      return concat(op, context);
    case "speed":
      return speed(op, context);
    case "reverse":
      return reverse(context);
    case "transform":
      return transform(op, context);
    case "fade":
      return fade(op, context);
    case "audio_clean":
      return audioClean(op, context);
    case "convert":
      return convert(op, context);
    case "frames":
      return frames(op, context);
    case "still_to_video":
      return stillToVideo(op, context);
    case "loop":
      return loop(op, context);
    case "stabilize":
      return stabilize(op, context);
  }
}
