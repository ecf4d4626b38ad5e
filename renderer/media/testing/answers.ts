import { assetKind, fileName, type AssetEntry } from "../../../src/shared/workspace/files.ts";
import type { MediaItem, MediaItemKind } from "../../../src/shared/workspace/storyboard.ts";
import { planningAnswers, type Documents } from "../../planning/testing/documents.ts";
import type { Answers } from "../../testing/bridge.ts";
import { workflow } from "../../testing/fixtures.ts";

/** Its id is its title. */
export const item = (id: string, kind: MediaItemKind, patch: Partial<MediaItem> = {}): MediaItem => ({
  id,
  kind,
  title: id,
  detail: "",
  ...patch,
});

export const asset = (path: string, size = 2048): AssetEntry => ({
  path,
  name: fileName(path),
  kind: "file",
  size,
  updatedAt: "2025-01-01T00:00:00Z",
  assetKind: assetKind(path),
});

/** A workspace with these files that opens on the Media tab of the video "trip". */
export function mediaAnswers(given: Partial<Documents>, files: Record<string, Uint8Array> = {}) {
  const { documents, answers } = planningAnswers("storyboard", given);
  const own: Answers = {
    "workflow:status": (slug) => workflow(slug, 3),
    "media:load": () => documents.storyboard,
    "files:assets": () => Object.entries(files).map(([path, { length }]) => asset(path, length)),
    "files:components": () => [],
    "background:statuses": () => [],
  };
  return { documents, answers: { ...answers, ...own } };
}
