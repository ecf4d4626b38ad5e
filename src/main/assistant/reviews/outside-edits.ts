import path from "node:path";
import { isTracked } from "../../../shared/assistant/reviews.ts";
import { existsInside, LAYOUT, resolveInside, wroteRecently, type Workspace } from "../../workspace/index.ts";
import { MAX_FILE_BYTES, NOT_TEXT, readUtf8, statOf } from "../text-files.ts";
import { isNew, isVideoThere, OUTSIDE_EDIT } from "./recording.ts";

/** How many files of one top folder are read when a workspace opens. */
const MOST_REMEMBERED = 5000;

const TOO_LARGE = Symbol("too large");
/** A file's text; null when it is missing; a symbol when it exists and its text is unknown. */
type Seen = string | null | symbol;

/** Opens a review for each tracked file that another program changes, with the text last seen as its baseline. */
export class ExternalEditTracker {
  readonly #workspace: Workspace;
  readonly #seen = new Map<string, Seen>();
  /** Text → the path of a file that had it when it went away. */
  readonly #gone = new Map<string, string>();

  constructor(workspace: Workspace, mostRemembered = MOST_REMEMBERED) {
    this.#workspace = workspace;
    for (const folder of [LAYOUT.videos, LAYOUT.components]) {
      for (const [index, file] of workspace.walk(folder, isTracked, Infinity).entries()) {
        this.#seen.set(file.path, index < mostRemembered ? this.#read(file.path) : NOT_TEXT);
      }
    }
  }

  /** Takes a batch of the watcher, and returns the paths that were edited outside the app. */
  handle(paths: readonly string[], now = Date.now()): string[] {
    const changes = [...new Set(paths.flatMap((path) => this.#trackedAt(path)))].map((rel) => {
      const [before, text] = [this.#remembered(rel), this.#read(rel)];
      this.#seen.set(rel, text);
      if (typeof before === "string" && text === null) this.#gone.set(before, rel);
      return { rel, before, text };
    });
    // What has gone comes first: it may have come back under another name.
    const [gone, others] = [true, false].map((isGone) =>
      changes.filter(({ text }) => (text === null) === isGone),
    );
    return [...gone!, ...others!]
      .filter(({ rel, before, text }) => {
        if (text === before || wroteRecently(path.join(this.#workspace.root, rel), now)) return false;
        // Without the earlier text the file would count as new, and undoing would delete it.
        if (typeof before === "symbol") return false;
        if (text === NOT_TEXT || (text === TOO_LARGE && before === null)) return false;
        return this.#record(rel, before, text);
      })
      .map(({ rel }) => rel);
  }

  /** Returns false when the edit opens no review. */
  #record(rel: string, before: string | null, text: Seen): boolean {
    const { root, db } = this.#workspace;
    const former = before === null && typeof text === "string" ? this.#gone.get(text) : undefined;
    const movedFrom = former && !existsInside(root, former) ? former : undefined;
    // A video's folder that was renamed or thrown away held more than its texts: undoing would tear it apart.
    if (!isVideoThere(root, movedFrom ?? rel)) return false;
    if (movedFrom && !db.getReview(rel)) {
      // That it went is no news shortly after the app wrote it.
      db.ensureReviewBaseline({ path: movedFrom, baseline: text as string, conversationId: OUTSIDE_EDIT });
    }
    const review = movedFrom && db.getReview(movedFrom);
    if (review && !isNew(review)) db.moveReview(movedFrom, rel);
    else db.ensureReviewBaseline({ path: rel, baseline: before, conversationId: OUTSIDE_EDIT });
    return true;
  }

  /** The watcher reports a folder that has gone, or got another name, without the files that lay in it. */
  #trackedAt(rel: string): string[] {
    if (isTracked(rel)) return [rel];
    if (existsInside(this.#workspace.root, rel)) return [];
    return [...this.#seen.keys()].filter((file) => file.startsWith(`${rel}/`));
  }

  /** The walk skips hidden names, so such a file may have been there all along. */
  #remembered(rel: string): Seen {
    const seen = this.#seen.get(rel);
    return seen !== undefined ? seen : rel.includes("/.") ? NOT_TEXT : null;
  }

  #read(rel: string): Seen {
    try {
      const file = resolveInside(this.#workspace.root, rel);
      return (statOf(file)?.size ?? 0) > MAX_FILE_BYTES ? TOO_LARGE : readUtf8(file);
    } catch {
      return NOT_TEXT;
    }
  }
}
