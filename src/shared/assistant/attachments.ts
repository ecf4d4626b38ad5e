/** What a chat message carries beside its text: files saved into the workspace, and mentions of what is there. */
import { fieldsOf } from "../base/objects.ts";
import { AUDIO, VIDEO } from "../workspace/files.ts";

export type AttachmentKind = "image" | "svg" | "audio" | "video" | "file";

export interface ChatAttachment {
  /** Workspace path. */
  path: string;
  name: string;
  kind: AttachmentKind;
  /** Bytes. */
  size?: number;
}

/** As shown to the user. A mention's `path` is a file of the item, and its `detail` a line about it. */
export const REFERENCE_KIND_LABELS = {
  media: "media item",
  narration: "narration",
  scene: "storyboard scene",
  component: "component",
  asset: "asset",
} as const;
export type ReferenceKind = keyof typeof REFERENCE_KIND_LABELS;

export interface ChatReference {
  kind: ReferenceKind;
  /** Unique within its kind and video. */
  id: string;
  label: string;
  path?: string;
  /** Slug of the video that it belongs to. */
  video?: string;
  detail?: string;
}

/** Pictures that a model can look at. */
const PICTURES: Readonly<Record<string, string>> = {
  png: "image/png",
  jpg: "image/jpeg",
  jpeg: "image/jpeg",
  gif: "image/gif",
  webp: "image/webp",
  avif: "image/avif",
};

/** What follows the last dot, in lower case. */
const endingOf = (path: string) => /\.([^.]*)$/.exec(path)?.[1]!.toLowerCase() ?? "";

export function attachmentKind(path: string): AttachmentKind {
  const ending = endingOf(path);
  if (ending === "svg") return "svg";
  if (Object.hasOwn(PICTURES, ending)) return "image";
  if (AUDIO.has(`.${ending}`)) return "audio";
  return VIDEO.has(`.${ending}`) ? "video" : "file";
}

export const imageMediaType = (path: string): string | undefined =>
  Object.hasOwn(PICTURES, endingOf(path)) ? PICTURES[endingOf(path)] : undefined;

const KIB = 1024;

export function formatBytes(size: number | undefined): string {
  if (size === undefined) return "";
  if (size < KIB) return `${size} B`;
  if (size < KIB * KIB) return `${Math.round(size / KIB)} KB`;
  return `${(size / (KIB * KIB)).toFixed(1)} MB`;
}

interface MessagePart {
  type: string;
  [field: string]: unknown;
}
type DataPart<Type extends string, Data> = MessagePart & { type: Type; data: Data };

const hasTexts = (value: unknown, ...names: string[]) =>
  names.every((name) => typeof fieldsOf(value)[name] === "string");

export const isAttachmentPart = (part: MessagePart): part is DataPart<"data-attachment", ChatAttachment> =>
  part.type === "data-attachment" && hasTexts(part.data, "path");

export const isReferencePart = (part: MessagePart): part is DataPart<"data-reference", ChatReference> =>
  part.type === "data-reference" && hasTexts(part.data, "id", "label");

/** Reads a mention that was dropped; null for anything else. */
export function parseReference(text: string): ChatReference | null {
  let value: unknown;
  try {
    value = JSON.parse(text);
  } catch {
    return null;
  }
  if (!hasTexts(value, "kind", "id", "label")) return null;
  const { kind, id, label, ...rest } = value as ChatReference;
  if (!Object.hasOwn(REFERENCE_KIND_LABELS, kind)) return null;
  const optional = (["path", "video", "detail"] as const).filter(
    (name) => typeof rest[name] === "string" && rest[name] !== "",
  );
  return { kind, id, label, ...Object.fromEntries(optional.map((name) => [name, rest[name]])) };
}

export const sameReference = (one: ChatReference, other: ChatReference) =>
  one.kind === other.kind && one.id === other.id && one.video === other.video;
