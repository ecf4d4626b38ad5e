import { isUtf8 } from "node:buffer";
import fs from "node:fs";
import path from "node:path";
import type { AgentSetupResult } from "../../shared/app/agents.ts";
import {
  copyFileSync,
  isRegularFile,
  leadsInside,
  META_DIR,
  metaFolder,
  metaPath,
  readRegularFile,
  readRegularText,
  writeFile,
} from "../workspace/index.ts";
import type { Merged } from "./merge.ts";

const VERSIONS = "VERSIONS.json";

/** Reads a file outside the metadata folder. Its text is null only when there is no such file. */
export function readShared(
  root: string,
  rel: string,
): { ok: true; text: string | null } | { ok: false; reason: string } {
  let bytes: Buffer | null = null;
  try {
    bytes = readRegularFile(path.join(root, rel));
  } catch (error) {
    const { code } = error as NodeJS.ErrnoException;
    if (code !== "ENOENT") return { ok: false, reason: `it can't be read (${code})` };
  }
  if (!leadsInside(root, rel)) return { ok: false, reason: "a link leads out of the workspace's own files" };
  if (bytes && !isUtf8(bytes)) return { ok: false, reason: "it isn't UTF-8 text" };
  return { ok: true, text: bytes?.toString("utf8") ?? null };
}

/** The writes of one setup, all inside the real workspace. Each call adds one entry to `result`. */
export class SetupWriter {
  readonly result: AgentSetupResult = { written: [], unchanged: [], skipped: [] };
  readonly #root: string;
  /** The files that have their text. Another name for one of them is left alone. */
  readonly #finished = new Set<string>();

  constructor(root: string) {
    this.#root = root;
  }

  /** Updates a file that may be the user's too. `advice` follows the reason when it is left alone. */
  merge(rel: string, merge: (existing: string | null) => string | Merged, advice = ""): void {
    const file = path.join(this.#root, rel);
    const skip = (why: string) =>
      void this.result.skipped.push({ path: rel, reason: `Not updated because ${why}. ${advice}`.trim() });
    const existing = readShared(this.#root, rel);
    if (!existing.ok) return skip(existing.reason);
    if (existing.text !== null && this.#finished.has(identityOf(file))) return this.#report(rel, false);
    const merged = merge(existing.text);
    if (typeof merged !== "string" && !merged.ok) return skip(merged.reason);
    const text = typeof merged === "string" ? merged : merged.text;
    if (text !== existing.text) {
      fs.mkdirSync(path.dirname(file), { recursive: true });
      writeFile(file, text);
    }
    this.#finished.add(identityOf(file));
    this.#report(rel, text !== existing.text);
  }

  /** Writes a whole file, but not through a link: that would replace one of the user's. */
  put(rel: string, text: string): void {
    this.merge(rel, (existing) =>
      existing !== null && existing !== text && fs.lstatSync(path.join(this.#root, rel)).isSymbolicLink()
        ? { ok: false, reason: "it is a link to another file" }
        : text,
    );
  }

  /** Writes a file of the metadata folder. */
  putMeta(name: string, text: string): void {
    this.#report(`${META_DIR}/${name}`, this.#writeMeta(name, text));
  }

  /** Makes a folder in the metadata folder hold exactly these files. Removals don't count as writes. */
  replaceDir(name: string, files: Record<string, string>): void {
    if (isRegularFile(metaPath(this.#root, name))) remove(metaPath(this.#root, name));
    const folder = metaFolder(this.#root, name);
    for (const entry of fs.readdirSync(folder))
      if (!Object.hasOwn(files, entry)) remove(path.join(folder, entry));
    const written = Object.entries(files).filter(([file, text]) => this.#writeMeta(`${name}/${file}`, text));
    this.#report(`${META_DIR}/${name}/`, written.length > 0);
  }

  /** The versions file vouches for the whole copy, so it is the first to go and the last to come. */
  copyTypes(typesDir: string): void {
    const source = path.join(typesDir, VERSIONS);
    const versions = readRegularText(source);
    const target = metaPath(this.#root, "types", VERSIONS);
    const isCurrent = holds(target, versions);
    if (!isCurrent) {
      if (isRegularFile(target)) remove(target);
      remove(path.dirname(target));
      for (const entry of fs.readdirSync(typesDir, { recursive: true, withFileTypes: true })) {
        const file = path.join(entry.parentPath, entry.name);
        if (!entry.isFile() || file === source) continue;
        const folder = metaFolder(this.#root, "types", path.relative(typesDir, entry.parentPath));
        copyFileSync(file, path.join(folder, entry.name));
      }
      writeFile(target, versions);
    }
    this.#report(`${META_DIR}/types/`, !isCurrent);
  }

  /** Returns whether it wrote. */
  #writeMeta(name: string, text: string): boolean {
    const file = metaPath(this.#root, name);
    if (holds(file, text)) return false;
    remove(file); // It may be a folder, or read-only.
    writeFile(file, text);
    return true;
  }

  #report(rel: string, isWritten: boolean): void {
    this.result[isWritten ? "written" : "unchanged"].push(rel);
  }
}

const remove = (file: string): void => fs.rmSync(file, { recursive: true, force: true });

function holds(file: string, text: string): boolean {
  try {
    return readRegularText(file) === text;
  } catch {
    return false;
  }
}

function identityOf(file: string): string {
  const { dev, ino } = fs.statSync(file, { bigint: true });
  return `${dev}:${ino}`;
}
