import { CLEANUP_DEFAULTS, normaliseCleanup, type CleanupSettings } from "./cleanup.ts";

/** A preset as lists offer it. */
export interface CleanupPreset {
  id: string;
  name: string;
  description: string;
  settings: CleanupSettings;
  builtIn?: true;
}

/** A preset of the user's own. */
export interface SavedPreset {
  id: string;
  name: string;
  settings: CleanupSettings;
  /** Time of the last save, or empty. */
  updatedAt: string;
}

export interface CleanupPresetState {
  saved: SavedPreset[];
  /** The preset for new narrations; absent when none was chosen or it is gone. */
  defaultId?: string;
}

/** The preset for new narrations while the user has chosen no other. */
export const NATURAL_PRESET_ID = "natural";
export const MAX_PRESETS = 50;
export const MAX_NAME_LENGTH = 60;

const builtIn = (
  id: string,
  name: string,
  description: string,
  changes: Partial<CleanupSettings>,
): CleanupPreset => ({
  id,
  name,
  description,
  settings: normaliseCleanup({ ...CLEANUP_DEFAULTS, ...changes }),
  builtIn: true,
});

export const CLEANUP_PRESETS: readonly CleanupPreset[] = [
  builtIn(
    NATURAL_PRESET_ID,
    "Natural",
    "Light clean-up, levelled to −16 LUFS. Leaves your voice as it is.",
    {},
  ),
  builtIn("podcast", "Podcast", "−16 LUFS, gently compressed and de-essed, a touch of clarity.", {
    clarity: 2,
    evenness: 4,
    mud: -2,
    air: 1,
    deess: 4,
    ceiling: -1,
  }),
  builtIn("video", "Video / YouTube", "−14 LUFS at 48 kHz, punchier so the voice sits over music.", {
    rumbleHz: 90,
    noiseReduction: 8,
    clarity: 3,
    evenness: 6,
    mud: -2,
    air: 1.5,
    deess: 4,
    loudness: -14,
    ceiling: -1,
    sampleRate: 48000,
  }),
  builtIn("audiobook", "Audiobook (ACX)", "Audible's spec: about −20 LUFS, peaks under −3 dB, quiet gaps.", {
    noiseReduction: 8,
    clarity: 1,
    evenness: 3,
    echoReduction: 4,
    declick: 3,
    mud: -1,
    deess: 3,
    loudness: -20,
    ceiling: -3.5,
  }),
  builtIn("broadcast", "Broadcast (EBU R128)", "−23 LUFS at 48 kHz, the TV and radio standard.", {
    clarity: 1,
    evenness: 3,
    mud: -1,
    deess: 3,
    loudness: -23,
    ceiling: -1,
    sampleRate: 48000,
  }),
  builtIn(
    "voice-training",
    "AI voice training",
    "Flat and uncompressed, peaks at −3 dBFS. What ElevenLabs asks for.",
    { rumbleHz: 60, noiseReduction: 0, levelBy: "peak", peakTarget: -3, ceiling: -1 },
  ),
  builtIn("noisy-room", "Noisy room", "Stronger noise, echo and rumble removal for an untreated room.", {
    rumbleHz: 110,
    noiseReduction: 12,
    echoReduction: 6,
    declick: 2,
    clarity: 2,
    evenness: 4,
    mud: -3,
    deess: 3,
    ceiling: -1,
  }),
];

export const allPresets = (saved: readonly SavedPreset[]): CleanupPreset[] => [
  ...CLEANUP_PRESETS,
  ...saved.map(({ id, name, settings }) => ({
    id,
    name,
    description: "",
    settings: normaliseCleanup(settings),
  })),
];

export const presetById = (id: string | undefined, saved: readonly SavedPreset[]) =>
  id ? allPresets(saved).find((preset) => preset.id === id) : undefined;

/** What pages see of the stored list and the stored default. */
export const presetState = (saved: SavedPreset[], defaultId?: string): CleanupPresetState => ({
  saved,
  ...(presetById(defaultId, saved) && { defaultId }),
});

const nameOf = (text: string) => text.trim().slice(0, MAX_NAME_LENGTH);

/** The user's presets from the stored value, without entries that can't be used. */
export function normaliseSavedPresets(value: unknown): SavedPreset[] {
  if (!Array.isArray(value)) return [];
  return value.flatMap((entry: Partial<Record<keyof SavedPreset, unknown>> | null) => {
    const { id, name, settings, updatedAt } = entry ?? {};
    if (typeof id !== "string" || typeof name !== "string" || name.trim() === "") return [];
    if (typeof settings !== "object" || settings === null) return [];
    const savedAt = typeof updatedAt === "string" ? updatedAt : "";
    return [{ id, name: nameOf(name), settings: normaliseCleanup(settings), updatedAt: savedAt }];
  });
}

/**
 * The list with the preset saved in it, sorted by name. An id that is saved already is updated; with any other,
 * also a built-in one, the preset is new and gets an id of its own.
 */
export function withPreset(
  saved: readonly SavedPreset[],
  preset: { id?: string; name: string; settings: unknown },
  now: Date,
): { id: string; saved: SavedPreset[] } {
  const name = nameOf(preset.name);
  if (!name) throw new Error("Give the preset a name.");
  const isSaved = (id: string | undefined) => saved.some((other) => other.id === id);
  let time = now.getTime();
  while (isSaved(newId(time))) time++;
  const id = preset.id !== undefined && isSaved(preset.id) ? preset.id : newId(time);
  const others = saved.filter((other) => other.id !== id);
  if (others.length >= MAX_PRESETS) {
    throw new Error(`You can save up to ${MAX_PRESETS} presets. Delete one first.`);
  }
  const entry = { id, name, settings: normaliseCleanup(preset.settings), updatedAt: now.toISOString() };
  return { id, saved: [...others, entry].sort((a, b) => a.name.localeCompare(b.name)) };
}

const newId = (time: number) => `u${time.toString(36)}`;

export function withRenamedPreset(
  saved: readonly SavedPreset[],
  id: string,
  name: string,
  now: Date,
): SavedPreset[] {
  const preset = saved.find((other) => other.id === id);
  if (!preset) throw new Error("That preset no longer exists.");
  return withPreset(saved, { ...preset, name }, now).saved;
}
