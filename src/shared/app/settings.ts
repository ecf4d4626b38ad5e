/** The user's settings, and the lists that the welcome screen and the menu show. */

export const MODEL_TIERS = ["fast", "quality", "ultimate"] as const;
export type ModelTier = (typeof MODEL_TIERS)[number];
export const DEFAULT_TIER: ModelTier = "fast";
export const isModelTier = (value: unknown): value is ModelTier => MODEL_TIERS.includes(value as ModelTier);

export const IMAGE_TIERS = ["fast", "balanced", "high", "ultimate"] as const;
export type ImageTier = (typeof IMAGE_TIERS)[number];
export const DEFAULT_IMAGE_TIER: ImageTier = "fast";
export const isImageTier = (value: unknown): value is ImageTier => IMAGE_TIERS.includes(value as ImageTier);

export interface AppSettings {
  theme: "system" | "light" | "dark";
  /** The assistant model that a new chat starts with. */
  defaultTier: ModelTier;
  /** Makes the images of a request that names no tier. */
  defaultImageTier: ImageTier;
  reopenLastWorkspace: boolean;
  suggestNextSteps: boolean;
  /** Timelines open with every track minimised, unless the video has its own choice. */
  compactTimelines: boolean;
  checkForUpdates: boolean;
  /** In place of the service's own address; only some builds allow one. */
  serviceUrl?: string;
}

export const DEFAULT_SETTINGS: Readonly<AppSettings> = {
  theme: "system",
  defaultTier: DEFAULT_TIER,
  defaultImageTier: DEFAULT_IMAGE_TIER,
  reopenLastWorkspace: false,
  suggestNextSteps: true,
  compactTimelines: false,
  checkForUpdates: true,
};

export interface RecentWorkspace {
  /** Absolute path of the folder, which tells one entry from another. */
  root: string;
  name: string;
  lastOpenedAt: string;
}

export interface RecentExport {
  /** Absolute path of the exported file, which tells one entry from another. */
  path: string;
  title: string;
  /** Names the exported format, as "16:9". */
  format: string;
  exportedAt: string;
}

/** An entry as a list shows it: whether its file or folder is there is looked up each time. */
export type Listed<Entry> = Entry & { exists: boolean };
