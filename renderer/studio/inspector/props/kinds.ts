import { isHexColour, parseNumber } from "../../../shell/kit/index.ts";
import { Store } from "../../../store.ts";
import { fileKindFromName, fileKindOf, type FileKind } from "./file-kinds.ts";
import { isContainer, pathId, type Path } from "./paths.ts";

export const JSON_TYPES = ["string", "number", "boolean", "object", "array", "null"] as const;
export type JsonType = (typeof JSON_TYPES)[number];

/** Texts that are edited as something more than a line. */
export const STRING_KINDS = [
  { kind: "text", label: "Long text" },
  { kind: "color", label: "Colour" },
  { kind: "image", label: "Image" },
  { kind: "video", label: "Video" },
  { kind: "audio", label: "Audio" },
  { kind: "media", label: "Any file" },
] as const;

/** How a value is edited. */
export type PropKind = JsonType | "text" | "color" | FileKind;

export const kindLabel = (kind: PropKind) =>
  STRING_KINDS.find((row) => row.kind === kind)?.label.toLowerCase() ?? kind;

export const isFileKind = (kind: PropKind | undefined): kind is FileKind =>
  kind === "image" || kind === "video" || kind === "audio" || kind === "media";

function jsonType(value: unknown): JsonType {
  if (value === null || value === undefined) return "null";
  if (Array.isArray(value)) return "array";
  const type = typeof value;
  return type === "object" || type === "number" || type === "boolean" ? type : "string";
}

/** Longer texts get several lines. */
const LONG_TEXT = 40;

/** How to edit a value: by what it holds, unless the person has said otherwise and that still fits. */
export function propKind(value: unknown, name: string, hint?: PropKind): PropKind {
  if (typeof value !== "string") return jsonType(value);
  const isBlank = value.trim() === "";
  const file = fileKindOf(value);
  if (hint === "string" || hint === "text") return hint;
  if (hint === "color" && isHexColour(value)) return hint;
  if (isFileKind(hint) && (isBlank || isFileOf(value, hint))) return hint;
  if (file) return file;
  if (isBlank) return fileKindFromName(name) ?? "string";
  if (isHexColour(value)) return "color";
  return value.length > LONG_TEXT || /[\r\n]/.test(value) ? "text" : "string";
}

function isFileOf(text: string, kind: FileKind): boolean {
  const file = fileKindOf(text);
  return file !== null && (kind === "media" || kind === file);
}

const textOf = (value: unknown) => {
  if (isContainer(value)) return JSON.stringify(value);
  return value === null || value === undefined ? "" : String(value);
};

export function convert(value: unknown, type: JsonType): unknown {
  if (jsonType(value) === type) return value;
  switch (type) {
    case "string":
      return textOf(value);
    case "number":
      return typeof value === "string" ? (parseNumber(value) ?? 0) : Number(value === true);
    case "boolean":
      return typeof value === "string"
        ? value.trim().toLowerCase() === "true"
        : typeof value === "number" && value !== 0;
    case "array":
      if (isContainer(value)) return Object.values(value);
      return value === "" || value === null || value === undefined ? [] : [value];
    case "object":
      return Array.isArray(value) ? { ...value } : {};
    case "null":
      return null;
  }
}

export function convertToKind(value: unknown, kind: PropKind): unknown {
  if (kind === "text") return textOf(value);
  const text = isContainer(value) ? "" : textOf(value);
  if (kind === "color") return isHexColour(text) ? text : "#000000";
  if (isFileKind(kind)) return isFileOf(text, kind) ? text : "";
  return convert(value, kind);
}

/**
 * What the person chose for a field, where the value alone doesn't say it: an empty text may stand for a video.
 * Kept for as long as the page lives, by clip and path.
 */
class KindHints extends Store<ReadonlyMap<string, PropKind>> {
  constructor() {
    super(new Map());
  }

  choose(key: string, kind: PropKind): void {
    const hints = new Map(this.state);
    const isText = kind === "string" || !JSON_TYPES.some((type) => type === kind);
    if (isText) hints.set(key, kind);
    else hints.delete(key);
    this.set(hints);
  }
}
export const kindHints = new KindHints();

export const hintKey = (owner: string, path: Path) => `${owner}\0${pathId(path)}`;
