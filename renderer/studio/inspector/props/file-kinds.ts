import { attachmentKind } from "../../../../src/shared/assistant/attachments.ts";
import type { AssetEntry, MediaKind } from "../../../../src/shared/workspace/files.ts";

/** What kind of file a prop names; "media" is any of them. */
export type FileKind = MediaKind | "media";

/** The kind of file that a text names by its ending; null for any other text. */
export function fileKindOf(text: string): MediaKind | null {
  const name = text.trim();
  if (!/\.[a-z\d]{2,5}$/i.test(name)) return null;
  const kind = attachmentKind(name);
  if (kind === "file") return null;
  return kind === "svg" ? "image" : kind;
}

/** The first that fits a field's name decides. */
const NAMES: readonly [FileKind, RegExp][] = [
  ["image", /image|img|photo|picture|poster|logo|icon|thumbnail|background|bg|avatar|still/],
  ["video", /video|footage|clip|movie|broll/],
  ["audio", /audio|music|sound|sfx|voice|narration|track/],
  ["media", /^(media|asset)$|(src|file|path|url)$/],
];

/** The kind of file that a field of this name is probably for. */
export const fileKindFromName = (name: string): FileKind | null =>
  NAMES.find(([, pattern]) => pattern.test(name.toLowerCase()))?.[0] ?? null;

export const matches = ({ assetKind }: Pick<AssetEntry, "assetKind">, kind: FileKind): boolean =>
  kind === "media" ? assetKind !== "other" : assetKind === kind;
