/** The formats that media edits can write. */
import { extensionOf, type MediaKind } from "../workspace/files.ts";

export const VIDEO_EXTS = ["mp4", "mov", "m4v", "mkv", "webm"] as const;
export const AUDIO_EXTS = ["wav", "mp3", "m4a", "aac", "flac", "ogg"] as const;
const IMAGE_EXTS = ["png", "jpg", "jpeg", "webp", "gif"] as const;

/** In lower case, without its dot. */
export const extOf = (path: string): string => extensionOf(path).slice(1);

export function kindOfExt(ext: string): MediaKind | null {
  const isIn = (list: readonly string[]) => list.includes(ext);
  return isIn(VIDEO_EXTS) ? "video" : isIn(AUDIO_EXTS) ? "audio" : isIn(IMAGE_EXTS) ? "image" : null;
}
