/**
 * A video's `session.json`. Everything here is synchronous: with no wait between reading and writing, requests that
 * overlap can't lose each other's updates.
 */
import fs from "node:fs";
import { fieldsOf, isPlainObject } from "../../../shared/base/objects.ts";
import { normaliseCleanup } from "../../../shared/narration/cleanup.ts";
import type { NarrationEntry, NarrationSession } from "../../../shared/narration/session.ts";
import { storedEdits } from "../../../shared/narration/take-edits.ts";
import { readRegularText, resolveInside, type Workspace } from "../../workspace/index.ts";
import { narrationPaths, writeRecord } from "./files.ts";

const DEFAULT_OPTIONS = { recordVideo: false, combine: false } as const;

/** A file that is missing, damaged or of another version reads as an empty session. */
export function readSession(workspace: Workspace, slug: string): NarrationSession {
  const stored = storedFields(resolveInside(workspace.root, narrationPaths(slug).session));
  const sections = Object.entries(fieldsOf(stored.sections)).flatMap(([sectionId, entry]) =>
    isEntry(entry) ? [[sectionId, { ...entry, sectionId, edits: storedEdits(entry.edits) }] as const] : [],
  );
  return {
    version: 1,
    ...stored,
    sections: Object.fromEntries(sections),
    options: { ...DEFAULT_OPTIONS, ...fieldsOf(stored.options) },
  };
}

function storedFields(file: string): Record<string, unknown> {
  try {
    const stored = fieldsOf(JSON.parse(readRegularText(file)));
    return stored.version === 1 ? stored : {};
  } catch {
    return {};
  }
}

function isEntry(value: unknown): value is NarrationEntry {
  const { take, scriptText } = fieldsOf(value);
  const { id, audio } = fieldsOf(take);
  return [scriptText, id, audio].every((field) => typeof field === "string");
}

/** Call before writing anything into the video's folder, which would bring a deleted one back. */
export function requireVideo(workspace: Workspace, slug: string): void {
  if (!fs.existsSync(workspace.videoDir(slug))) throw new Error("That video no longer exists.");
}

export function writeSession(workspace: Workspace, slug: string, session: NarrationSession): void {
  requireVideo(workspace, slug);
  writeRecord(workspace, narrationPaths(slug).session, session);
}

/** A section may have any id, "constructor" too, so entries are never looked up directly. */
export const entryOf = ({ sections }: NarrationSession, sectionId: string): NarrationEntry | undefined =>
  Object.hasOwn(sections, sectionId) ? sections[sectionId] : undefined;

export const readEntry = (workspace: Workspace, slug: string, sectionId: string) =>
  entryOf(readSession(workspace, slug), sectionId);

export function requireEntry(entry: NarrationEntry | undefined): NarrationEntry {
  if (!entry) throw new Error("Record this section first.");
  return entry;
}

/**
 * Stores what `patch` makes of a section's entry; undefined deletes it. The narration is then no longer finished, and
 * its voice-training file no longer what was recorded.
 */
export function updateSection(
  workspace: Workspace,
  slug: string,
  sectionId: string,
  patch: (entry: NarrationEntry | undefined) => NarrationEntry | undefined,
): NarrationSession {
  const { finishedAt: _1, combined: _2, combinedQuality: _3, ...session } = readSession(workspace, slug);
  const entry = patch(entryOf(session, sectionId));
  if (entry) session.sections = { ...session.sections, [sectionId]: entry };
  else delete session.sections[sectionId];
  writeSession(workspace, slug, session);
  return session;
}

export function saveEdits(workspace: Workspace, slug: string, sectionId: string, edits: unknown): void {
  updateSection(workspace, slug, sectionId, (entry) => ({
    ...requireEntry(entry),
    edits: storedEdits(edits),
  }));
}

/** Notes that another sound came in the place of a section's take, if it has one: the next commit cuts again. */
export function detachTake(workspace: Workspace, slug: string, sectionId: string): void {
  const entry = readEntry(workspace, slug, sectionId);
  if (!entry) return;
  const { committedHash: _, ...uncommitted } = entry;
  updateSection(workspace, slug, sectionId, () => ({ ...uncommitted, detached: true }));
}

/** Changes the options that the patch gives in the right form. An id that is given as anything but a text is removed. */
export function setOptions(workspace: Workspace, slug: string, patch: unknown): void {
  const given = fieldsOf(patch);
  const session = readSession(workspace, slug);
  const { options } = session;
  for (const key of ["recordVideo", "combine"] as const) {
    if (typeof given[key] === "boolean") options[key] = given[key];
  }
  for (const key of ["cameraId", "micId", "outputId", "cleanupPreset"] as const) {
    if (typeof given[key] === "string") options[key] = given[key];
    else if (key in given) delete options[key];
  }
  if (isPlainObject(given.cleanup)) options.cleanup = normaliseCleanup(given.cleanup);
  writeSession(workspace, slug, session);
}
