import type { VideoManifest } from "../src/shared/schema/manifest.ts";
import { viewDuration } from "../src/shared/schema/placements.ts";
import type { StageView } from "../src/shared/stage-protocol.ts";
import type { FileBackgrounds } from "../src/shared/studio-protocol.ts";
import type { LoadedModule } from "./modules/load.ts";

export interface StageState {
  manifest: VideoManifest | null;
  /** From a clip's `component` text to a module's id. */
  componentMap: Record<string, string>;
  /** By module id; a module that couldn't be loaded is there with its problem. */
  loaded: ReadonlyMap<string, LoadedModule>;
  view: StageView;
  frame: number;
  playing: boolean;
  muted: boolean;
  loop: boolean;
  /** Playback waits for footage. */
  buffering: boolean;
  /** Another number re-creates the drawn tree. */
  assetVersion: number;
  /** As well: components have drawn text without its font. */
  fontVersion: number;
  backgrounds: FileBackgrounds;
  transparentIsolation: boolean;
  /** Frames are drawn unseen, only to learn their sounds and footage. */
  surveying: boolean;
}

/**
 * What the page shows. A draw takes a copy, so whoever changes a member replaces it whole and then asks for a
 * draw.
 */
export const state: StageState = {
  manifest: null,
  componentMap: {},
  loaded: new Map(),
  view: { formatId: "", focusStack: [], isolatedClipId: null, propOverrides: {} },
  frame: 0,
  playing: false,
  muted: false,
  loop: false,
  buffering: false,
  assetVersion: 1,
  fontVersion: 1,
  backgrounds: {},
  transparentIsolation: false,
  surveying: false,
};

/** In render mode a driver asks for single frames; otherwise the editor frames the page and plays it. */
export const RENDER_MODE =
  typeof location !== "undefined" && new URLSearchParams(location.search).get("mode") === "render";

let measured: { manifest: VideoManifest | null; view: StageView; frames: number } | undefined;

/** The length of what is shown, in frames. */
export function currentDuration(): number {
  const { manifest, view } = state;
  if (measured?.manifest !== manifest || measured.view !== view) {
    measured = { manifest, view, frames: viewDuration(manifest, view) };
  }
  return measured.frames;
}
