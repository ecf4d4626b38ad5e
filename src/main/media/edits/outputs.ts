/** Where an edit's result goes: always to a new name under assets/. */
import fs from "node:fs";
import path from "node:path";
import { extOf, kindOfExt } from "../../../shared/media/edit-formats.ts";
import type { MediaOperation } from "../../../shared/media/edit-requests.ts";
import type { MediaKind } from "../../../shared/workspace/files.ts";
import { cleanFileName, LAYOUT, MEDIA_FOLDERS, resolveInside, toRel } from "../../workspace/index.ts";
import { short } from "./commands/arguments.ts";
import type { ResolvedInput } from "./inputs.ts";
import { OperationError } from "./operation-error.ts";

/**
 * The workspace path of an operation's result: the wanted one, checked, or else a free one named after the source, in
 * a format that can be see-through where the footage is.
 */
export function chooseOutput(
  root: string,
  op: MediaOperation,
  inputs: readonly ResolvedInput[],
  wanted: string,
  isSeeThrough = false,
): string {
  // The defaults are worked out even when a name is wanted, since `kind` also decides which
  // extensions that name may have.
  const { kind, ext, suffix } = defaultOutput(op, inputs, isSeeThrough);
  const source = inputs[0]!;
  // An empty `wanted` falls through to a generated name. Frames make a folder, so null skips the
  // extension check.
  if (wanted)
    return checkOutput(root, wanted, op.operation === "frames" ? null : allowedKinds(op, kind, source));
  // Trimming "talk.mov" gives "talk-trim". The filter drops an empty suffix, so no dash is left at
  // the end.
  const name = [path.parse(source.abs).name, suffix].filter(Boolean).join("-");
  return uniquePath(root, MEDIA_FOLDERS[kind], name, ext);
}

function allowedKinds(
  { operation }: MediaOperation,
  usual: MediaKind,
  { info }: ResolvedInput,
): readonly MediaKind[] {
  if (operation === "convert") return ALL_KINDS;
  // A trim or audio clean of a video that has sound may also be saved as sound alone, for example
  // to a .wav name.
  const maySplit =
    (operation === "trim" || operation === "audio_clean") && usual === "video" && info.hasAudio;
  return maySplit ? ["video", "audio"] : [usual];
}

export const ALL_KINDS: readonly MediaKind[] = ["video", "audio", "image"];
const USUAL_EXT: Readonly<Record<MediaKind, string>> = { video: "mp4", audio: "wav", image: "png" };

function defaultOutput(
  op: MediaOperation,
  inputs: readonly ResolvedInput[],
  isSeeThrough: boolean,
): { kind: MediaKind; ext: string; suffix: string } {
  const { abs, info } = inputs[0]!;
  const own = extOf(abs);
  const usual = isSeeThrough ? { ...USUAL_EXT, video: "webm" } : USUAL_EXT;
  // The source's own extension is kept when it is of the wanted kind, otherwise the usual one is
  // used: audio from an mp4 becomes wav. The default applies only when `ext` is undefined, so an
  // empty string passed on purpose stays empty.
  const like = (kind: MediaKind, suffix: string, ext = kindOfExt(own) === kind ? own : usual[kind]) => ({
    kind,
    ext,
    suffix,
  });
  const timed = info.hasVideo ? "video" : "audio";
  switch (op.operation) {
    case "trim":
      return like(timed, "trim");
    case "extract_audio":
      return like("audio", "audio", op.format);
    case "remove_audio":
      return like("video", "muted");
    case "replace_audio":
      return like("video", op.mode === "mix" ? "mixed" : "new-audio");
    case "concat":
      // One input with video makes the whole result a video. Its extension is passed explicitly,
      // so the first input's format doesn't decide it.
      return inputs.some((input) => input.info.hasVideo)
        ? like("video", "joined", usual.video)
        : like("audio", "joined");
    case "speed":
      return like(timed, `${short(op.factor)}x`);
    case "reverse":
      return like(timed, "reversed");
    case "fade":
      return like(timed, "faded");
    case "loop":
      return like(timed, "looped");
    case "transform": {
      // A side that isn't set stays blank: width 1280 alone gives "1280x". An aspect takes
      // precedence over this, with "16:9" written as "16x9".
      const size = op.width || op.height ? `${op.width ?? ""}x${op.height ?? ""}` : "transformed";
      return like(info.hasVideo || info.hasAudio ? "video" : "image", op.aspect?.replace(":", "x") ?? size);
    }
    case "audio_clean":
      return info.hasVideo ? like("video", "clean") : like("audio", "clean", op.format ?? "wav");
    case "convert": {
      const ext = op.format ?? "mp4";
      // Converting mov to mp4 needs no suffix, because the extension already differs; mp4 to mp4
      // gets "converted".
      return like(kindOfExt(ext)!, ext === own ? "converted" : "", ext);
    }
    case "frames":
      // The empty extension makes `uniquePath` leave out the dot, which gives a folder name.
      return like("image", "frames", "");
    case "still_to_video":
      return like("video", "clip", "mp4");
    case "stabilize":
      return like("video", "stable");
  }
}

/** Checks a path that the caller chose and returns it normalised. `kinds` is null for a folder. */
export function checkOutput(root: string, output: string, kinds: readonly MediaKind[] | null): string {
  const rel = toRel(root, resolveInside(root, output));
  // The slash matters: without it a sibling such as "assets2/a.mp4" would pass.
  if (!rel.startsWith(`${LAYOUT.assets}/`))
    throw new OperationError(`Write new media under assets/ (got ${rel}).`);
  // This fails early, before any work is done. `produceNew` tests again just before the move, as
  // the name can be taken meanwhile.
  if (isTaken(path.join(root, rel))) {
    throw new OperationError(
      `${rel} already exists. Media edits never overwrite a file; choose a new name or leave output empty.`,
    );
  }
  if (kinds && !kinds.some((kind) => kind === kindOfExt(extOf(rel)))) {
    const examples = kinds.map((kind) => `.${USUAL_EXT[kind]}`);
    throw new OperationError(
      `${rel} isn't a ${kinds.join(" or ")} file. Use an extension such as ${examples.join(" or ")}.`,
    );
  }
  return rel;
}

/**
 * Finds a free name but doesn't reserve it. The first try has no number, then come
 * "talk-trim-2.mp4", "talk-trim-3.mp4" and so on.
 */
function uniquePath(root: string, folder: string, name: string, ext: string): string {
  // Leading dots and spaces go, as a leading dot would hide the file on Unix. If nothing remains,
  // "media" stands in.
  const safe = cleanFileName(name).replace(/^[. ]+/, "") || "media";
  for (let count = 1; ; count += 1) {
    const rel = `${folder}/${safe}${count > 1 ? `-${count}` : ""}${ext && `.${ext}`}`;
    if (!isTaken(path.join(root, rel))) return rel;
  }
}

/** A link to nothing takes its name too. */
export const isTaken = (file: string): boolean => fs.lstatSync(file, { throwIfNoEntry: false }) !== undefined;
