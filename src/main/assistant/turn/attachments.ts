/** What the user attached to a message or pointed at, as notes and pictures that the model can read. */
import type { FilePart, TextPart } from "ai";
import {
  attachmentKind,
  formatBytes,
  isAttachmentPart,
  isReferencePart,
  type ChatAttachment,
  type ChatReference,
} from "../../../shared/assistant/attachments.ts";
import type { ChatMessage } from "../../../shared/assistant/chat.ts";
import { videoPaths } from "../../../shared/workspace/videos.ts";
import { modelImage } from "../../media/index.ts";
import {
  existsInside,
  isRegularFile,
  leadsInside,
  readRegularText,
  resolveInside,
} from "../../workspace/index.ts";
import { statOf } from "../text-files.ts";
import { orNull } from "../texts.ts";

const MAX_SVG_CHARS = 20_000;

type ModelPart = TextPart | FilePart;

const text = (value: string): TextPart => ({ type: "text", text: value });

/** The note on an attachment or a reference, followed by its picture; null for any other part. */
export async function toModelParts(
  root: string,
  part: ChatMessage["parts"][number],
): Promise<ModelPart[] | null> {
  if (isAttachmentPart(part)) return attachmentParts(root, part.data);
  if (!isReferencePart(part)) return null;
  const { path, label } = part.data;
  const isPresent = Boolean(path) && existsInside(root, path!);
  const shown = isPresent
    ? await contentOf(root, { path: path!, name: label, kind: attachmentKind(path!) })
    : [];
  return [text(`[${referenceNote(part.data, isPresent)}]`), ...shown];
}

async function attachmentParts(root: string, attachment: ChatAttachment): Promise<ModelPart[]> {
  const { path, name, kind, size } = attachment;
  const file = orNull(() => resolveInside(root, path));
  if (!file) return [];
  if (!isRegularFile(file))
    return [text(`[The user attached ${name}, but ${path} is no longer in the workspace.]`)];
  const shown = await contentOf(root, attachment);
  const note =
    `The user attached ${name} (${kind}, ${formatBytes(size ?? statOf(file)?.size)}). It's saved in the workspace at ${path}. ` +
    "Use that path; move_file it first if it belongs in a better place, such as brand assets.";
  return [text(`[${note}${whatFollows(kind, shown.length > 0)}]`), ...shown];
}

function whatFollows(kind: ChatAttachment["kind"], isShown: boolean): string {
  if (kind === "svg" && isShown) return " Its SVG markup follows.";
  if (kind !== "image") return "";
  return isShown
    ? " A downscaled preview follows; the file at that path is the full-resolution original, so use it for production."
    : " It couldn't be previewed, so you can't see it. Ask the user to describe it, or to resave it as PNG or JPEG.";
}

/** A picture, or an SVG's markup. Nothing for other kinds, and for a file that can't be read. */
async function contentOf(root: string, { path, name, kind }: ChatAttachment): Promise<ModelPart[]> {
  const file = resolveInside(root, path);
  const image = kind === "image" && (await modelImage(file).catch(() => null));
  if (image) return [{ type: "file", ...image, filename: name }];
  const markup = kind === "svg" && leadsInside(root, path) ? orNull(() => readRegularText(file)) : null;
  if (markup === null) return [];
  const rest = markup.length > MAX_SVG_CHARS ? "\n… (truncated; read_file for the rest)" : "";
  return [text(`${path}:\n${markup.slice(0, MAX_SVG_CHARS)}${rest}`)];
}

function referenceNote({ kind, id, label, path, video, detail }: ChatReference, isPresent: boolean): string {
  const where = path
    ? isPresent
      ? ` Its file is at ${path}.`
      : ` Its file, ${path}, is no longer in the workspace.`
    : "";
  const board = video ? videoPaths(video).storyboard : "the storyboard";
  const about = (heading: string) => (detail ? ` ${heading}: ${detail}` : "");
  const pointing = "The user is pointing at";
  switch (kind) {
    case "scene":
      return `${pointing} storyboard scene "${label}" (scene id ${id} in ${board}).${isPresent ? ` Its frame is at ${path}.` : ""}${about("Key point")}`;
    case "media":
      return `${pointing} the media item "${label}" (asset id ${id} in ${board}).${where || " It has no file yet."}${about("Description")}`;
    case "narration":
      return `${pointing} the narration for script section ${id}${video ? ` in ${videoPaths(video).script}` : ""} ("${label}").${where || " It hasn't been narrated yet."}${about("Text")}`;
    case "component":
      return `${pointing} the component "${label}".${where}${about("Description")}`;
    default:
      return `${pointing} the workspace file "${label}".${where}`;
  }
}
