/**
 * Mattes, composites and previews, kept in the workspace's metadata folder under keys made of all that they depend
 * on. A file under its final name is always whole. Access times say what was used last.
 */
import { createHash } from "node:crypto";
import fs from "node:fs";
import path from "node:path";
import type { ResolvedBackground } from "../../shared/background.ts";
import { stableJson } from "../../shared/base/hash.ts";
import { metaFolder, metaPath, resolveInside, toRel } from "../workspace/index.ts";
import { mattingModel } from "./matting/models.ts";

/** Raised when the same input would give other pixels: files of the older pipeline are then never found again. */
const MATTE_PIPELINE_VERSION = 2;
const COMPOSITE_PIPELINE_VERSION = 1;

export const SEGMENT_FRAMES = 120;
const CACHE_LIMIT_BYTES = 40 * 1024 ** 3;
/** A temporary file that hasn't grown for this long was left by a process that died. */
const ABANDONED_MS = 120_000;

const CACHE = "cache/background";

// ── Keys ────────────────────────────────────────────────────────────────────────────────────────────────

function fileStamp(root: string, rel: string) {
  const stats = fs.statSync(resolveInside(root, rel), { throwIfNoEntry: false });
  if (!stats) throw new Error(`The file ${rel} is missing.`);
  if (!stats.isFile()) throw new Error(`Not a file: ${rel}`);
  return { path: rel, size: stats.size, mtime: Math.round(stats.mtimeMs) };
}

const hash = (record: unknown) => createHash("sha256").update(stableJson(record)).digest("hex").slice(0, 24);

export function matteKey(root: string, src: string, effect: ResolvedBackground): string {
  const model = mattingModel(effect.model);
  return hash({
    v: MATTE_PIPELINE_VERSION,
    source: fileStamp(root, src),
    model: model.id,
    modelVersion: model.version,
    plate: model.needsPlate && effect.plate ? fileStamp(root, effect.plate) : null,
    stability: Math.round(effect.stability),
  });
}

export function compositeKey(root: string, src: string, effect: ResolvedBackground): string {
  const { mode, image, feather, tighten, cleanColour, lightWrap } = effect;
  const blurs = mode === "blur";
  return hash({
    v: COMPOSITE_PIPELINE_VERSION,
    matte: matteKey(root, src, effect),
    ...{ mode, feather, tighten, cleanColour, lightWrap },
    blur: blurs ? effect.blur : null,
    image: image ? fileStamp(root, image) : null,
    depth: blurs ? null : effect.depth,
    matchLight: blurs ? null : effect.matchLight,
  });
}

// ── Paths. None of them leads through a link ────────────────────────────────────────────────────────────

export const cacheRoot = (root: string): string => metaPath(root, CACHE);

export const matteDir = (root: string, key: string): string => metaPath(root, CACHE, "mattes", key);

export const segmentPath = (root: string, key: string, index: number): string =>
  metaPath(root, CACHE, "mattes", key, `seg-${String(index).padStart(6, "0")}.mkv`);

export const roomColourPath = (root: string, key: string): string =>
  metaPath(root, CACHE, "mattes", key, "room.json");

export const compositePath = (root: string, key: string): string =>
  metaPath(root, CACHE, "composites", `${key}.mp4`);

export function previewPaths(root: string, key: string, start: number) {
  const clip = (kind: string) => metaPath(root, CACHE, "previews", `${key}-${start}${kind}.mp4`);
  return { video: clip(""), matte: clip("-matte"), original: clip("-original") };
}

/** Creates the folder of a cached file, and returns the name under which the file is written until it is whole. */
export function prepareToWrite(root: string, file: string): string {
  const folder = metaFolder(root, CACHE, toRel(cacheRoot(root), path.dirname(file)));
  removeAbandoned(folder);
  return `${file}.${process.pid}.tmp${path.extname(file)}`;
}

// ── Keeping it small ────────────────────────────────────────────────────────────────────────────────────

/** Marks a file as used now. Returns whether it exists. */
export function touch(file: string): boolean {
  const stats = fs.lstatSync(file, { throwIfNoEntry: false });
  try {
    if (stats) fs.lutimesSync(file, new Date(), stats.mtimeMs / 1000);
  } catch {
    // It only goes a little earlier.
  }
  return stats?.isFile() ?? false;
}

export function removeAbandoned(folder: string): void {
  try {
    for (const name of fs.readdirSync(folder).filter((one) => one.includes(".tmp."))) {
      const file = path.join(folder, name);
      if (Date.now() - fs.lstatSync(file).mtimeMs > ABANDONED_MS) fs.unlinkSync(file);
    }
  } catch {
    // Tried again before the next file is written.
  }
}

/** Keeps the most recently used entries that fit the limit, and those in `keep`. A key's mattes are one entry. */
export function pruneCache(root: string, keep: ReadonlySet<string> = new Set()): void {
  try {
    const entries = ["composites", "previews", "mattes"].flatMap((kind) =>
      entriesOf(metaPath(root, CACHE, kind)),
    );
    let total = 0;
    for (const { file, size } of entries.sort((a, b) => b.used - a.used)) {
      total += size;
      if (total > CACHE_LIMIT_BYTES && !keep.has(file)) fs.rmSync(file, { recursive: true });
    }
  } catch {
    // Tried again after the next composite.
  }
}

function entriesOf(folder: string): { file: string; size: number; used: number }[] {
  if (!fs.existsSync(folder)) return [];
  return fs.readdirSync(folder).flatMap((name) => {
    const file = path.join(folder, name);
    const own = fs.lstatSync(file);
    if (!own.isDirectory()) return name.includes(".tmp") ? [] : { file, size: own.size, used: own.atimeMs };
    const inside = fs.readdirSync(file).map((child) => fs.lstatSync(path.join(file, child)));
    // Listing a folder counts as a use on many disks, so its own time only stands for an empty one.
    const used = inside.length > 0 ? Math.max(...inside.map(({ atimeMs }) => atimeMs)) : own.atimeMs;
    return { file, size: inside.reduce((sum, { size }) => sum + size, 0), used };
  });
}
