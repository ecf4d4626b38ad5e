/** The workspace folder as the process and the pages speak of it. Paths are relative to its root, with "/". */

/** The content of `workspace.json`. */
export interface WorkspaceManifest {
  /** Names the workspace in media addresses. */
  id: string;
  name: string;
  formatVersion: number;
  createdAt: string;
  /** Slug of the video that the editor showed last. */
  lastVideo?: string;
}

export interface WorkspaceInfo {
  /** Absolute. */
  root: string;
  manifest: WorkspaceManifest;
}

/** Who changed the files: the user in this app, another program, the app's own upkeep, or an assistant. */
export type ChangeSource = "user" | "outside" | "watcher" | "assistant" | "agent";

export interface WorkspaceChange {
  paths: string[];
  source: ChangeSource;
}

export interface FileEntry {
  path: string;
  name: string;
  kind: "file" | "directory";
  /** Bytes. */
  size: number;
  updatedAt: string;
}

/** The last segment of a workspace path. */
export const fileName = (path: string) => path.slice(path.lastIndexOf("/") + 1);

export type MediaKind = "audio" | "image" | "video";
export type AssetKind = MediaKind | "other";

export interface AssetEntry extends FileEntry {
  assetKind: AssetKind;
}

/** A clip that shows a component. */
export interface ComponentUsage {
  video: string;
  videoTitle: string;
  clipId: string;
  clipTitle: string;
  trackId: string;
}

export interface ComponentEntry {
  path: string;
  /** The file's name without its ending. */
  name: string;
  updatedAt: string;
  usages: ComponentUsage[];
}

export const AUDIO: ReadonlySet<string> = new Set([".mp3", ".wav", ".m4a", ".aac", ".ogg", ".flac"]);
export const IMAGE: ReadonlySet<string> = new Set([
  ".png",
  ".jpg",
  ".jpeg",
  ".gif",
  ".webp",
  ".svg",
  ".avif",
  ".heic",
  ".heif",
]);
export const VIDEO: ReadonlySet<string> = new Set([".mp4", ".mov", ".webm", ".mkv", ".m4v"]);

/** What a video's brief may refer to. */
export const REFERENCE_EXTENSIONS: ReadonlySet<string> = new Set([
  ".png",
  ".jpg",
  ".jpeg",
  ".webp",
  ".gif",
  ".svg",
  ".avif",
  ".pdf",
  ".txt",
  ".md",
  ".mp4",
  ".mov",
  ".webm",
]);

/** A listing of a folder and all below it is cut off at about so many files. */
export const LISTING_LIMIT = 5000;

/** A file's name without its last ending. */
export const nameOf = (path: string) => fileName(path).replace(/\.[^.]*$/, "");

/** The ending of a file's name in lower case, with its dot; "" for ".env" and for a name without one. */
export function extensionOf(path: string): string {
  const name = path.slice(Math.max(path.lastIndexOf("/"), path.lastIndexOf("\\")) + 1);
  const dot = name.lastIndexOf(".");
  return dot > 0 ? name.slice(dot).toLowerCase() : "";
}

export function assetKind(path: string): AssetKind {
  const extension = extensionOf(path);
  if (AUDIO.has(extension)) return "audio";
  if (IMAGE.has(extension)) return "image";
  if (VIDEO.has(extension)) return "video";
  return "other";
}

/** A title as a folder name: "Café Déjà Vu" gives "cafe-deja-vu". Stored folders depend on every step. */
export function slugify(title: string): string {
  const slug = title
    .toLowerCase()
    .normalize("NFKD")
    .replace(/[^\w\s-]/g, "")
    .trim()
    .replace(/[\s_]+/g, "-")
    .replace(/-+/g, "-")
    .slice(0, 48);
  return slug || "video";
}

/** Pasted files are sent as bytes, so they have a limit. */
export const MAX_PASTED_BYTES = 32 * 1024 * 1024;

export function checkPastedSize(bytes: number): void {
  if (bytes > MAX_PASTED_BYTES)
    throw new Error("That file is too large to paste. Drop it from Finder instead.");
}
