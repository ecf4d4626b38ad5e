import type { CleanupSettings } from "./cleanup.ts";

export interface BuiltInPreset {
  id: string;
  name: string;
  description: string;
  settings: CleanupSettings;
  builtIn: true;
}

export interface SavedPreset {
  id: string;
  name: string;
  settings: CleanupSettings;
  /** Time of the last save, or empty. */
  updatedAt: string;
}

/** A preset as lists offer it. */
export interface CleanupPreset {
  id: string;
  name: string;
  description: string;
  settings: CleanupSettings;
  builtIn?: true;
}

export interface CleanupPresetState {
  saved: SavedPreset[];
  /** The preset for new narrations; absent when none was chosen or it is gone. */
  defaultId?: string;
}
