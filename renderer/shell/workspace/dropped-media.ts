import {
  AUDIO,
  checkPastedSize,
  IMAGE,
  VIDEO,
  type AssetEntry,
} from "../../../src/shared/workspace/files.ts";
import { api } from "../../api.ts";

const NOTES: ReadonlySet<string> = new Set([".pdf", ".txt", ".md"]);

/** Media joins the workspace's assets, a reference a video's brief. */
export type DropKind = "media" | "reference" | null;

export function dropKind(fileName: string): DropKind {
  const ending = /\.[^.]+$/.exec(fileName)?.[0].toLowerCase() ?? "";
  if ([AUDIO, IMAGE, VIDEO].some((kind) => kind.has(ending))) return "media";
  return NOTES.has(ending) ? "reference" : null;
}

/** Data from the clipboard often has no name, only a type. */
export const fileDropKind = (file: File): DropKind => dropKind(fileNameForPaste(file));

const ENDINGS: Readonly<Record<string, string>> = {
  "image/png": "png",
  "image/jpeg": "jpg",
  "image/webp": "webp",
  "image/gif": "gif",
  "image/svg+xml": "svg",
  "audio/mpeg": "mp3",
  "audio/wav": "wav",
};

export function fileNameForPaste({ name, type }: Pick<File, "name" | "type">): string {
  if (name.includes(".")) return name;
  const ending = type.startsWith("video/") ? "mp4" : ENDINGS[type];
  return ending ? `pasted.${ending}` : name || "asset";
}

/** Puts a dropped or pasted file into the workspace's assets. Fails with a sentence for the user. */
export async function importDroppedMedia(file: File): Promise<AssetEntry> {
  const path = await api.files.pathForFile(file);
  if (path) {
    const [entry] = await api.files.importAssetPaths([path]);
    if (!entry) throw new Error("Drop a photo, image, audio file, or video.");
    return entry;
  }
  checkPastedSize(file.size);
  return api.files.importAssetData(fileNameForPaste(file), new Uint8Array(await file.arrayBuffer()));
}
