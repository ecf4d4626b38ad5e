/** What the clean-up panel says about settings and presets. */
import {
  CLEANUP_CONTROLS,
  sameCleanup,
  type CleanupControl,
  type CleanupSettings,
} from "../../../src/shared/narration/cleanup.ts";
import {
  allPresets,
  presetById,
  type CleanupPreset,
  type SavedPreset,
} from "../../../src/shared/narration/presets.ts";
import type { CleanupChoice } from "../narration.ts";

export type CleanupGroup = CleanupControl["group"];

/** The groups under the main dials. */
export const CLEANUP_GROUPS = [
  { id: "cleanup", label: "Clean-up" },
  { id: "tone", label: "Tone" },
  { id: "output", label: "Output" },
] as const;

/** Without those that belong to the other way of levelling. */
export const controlsIn = (group: CleanupGroup, { levelBy }: CleanupSettings) =>
  CLEANUP_CONTROLS.filter(
    (control) =>
      control.group === group && (control.kind === "choice" || (control.when ?? levelBy) === levelBy),
  );

/**
 * A number brings its own format. A choice shows the label of the option that has the stored
 * value, or the bare value when no option has it.
 */
function formatControl(control: CleanupControl, settings: CleanupSettings): string {
  if (control.kind === "number") return control.format(settings[control.key]);
  const value = settings[control.key];
  return control.options.find((option) => option.value === value)?.label ?? String(value);
}

/**
 * Goes through controlsIn, so a value that belongs to the other way of levelling isn't mentioned.
 */
export const groupSummary = (settings: CleanupSettings, group: CleanupGroup) =>
  controlsIn(group, settings)
    .map((control) => `${control.short} ${formatControl(control, settings)}`)
    .join(" · ");

/**
 * When several presets have the same settings, the first in the order of allPresets wins.
 */
const matchingPreset = (settings: CleanupSettings, saved: readonly SavedPreset[]) =>
  allPresets(saved).find((preset) => sameCleanup(preset.settings, settings));

/** The chosen preset while it exists; when none was chosen, the first with these settings. */
export const currentPreset = ({ cleanup, cleanupPreset }: CleanupChoice, saved: readonly SavedPreset[]) =>
  cleanupPreset ? presetById(cleanupPreset, saved) : matchingPreset(cleanup, saved);

/**
 * Copies the settings, so that replacing a field in the choice leaves the preset as it was.
 */
export const choiceOf = ({ id, settings }: CleanupPreset): CleanupChoice => ({
  cleanup: { ...settings },
  cleanupPreset: id,
});

/**
 * Without a preset there is nothing to differ from, so the answer is false.
 */
export const isModified = (settings: CleanupSettings, preset: CleanupPreset | undefined) =>
  preset !== undefined && !sameCleanup(preset.settings, settings);

/**
 * Looks at every control of the group, including those that controlsIn leaves out, so a difference
 * can count although its control isn't shown.
 */
export const differsInGroup = (settings: CleanupSettings, preset: CleanupPreset, group: CleanupGroup) =>
  CLEANUP_CONTROLS.some(({ key, group: own }) => own === group && settings[key] !== preset.settings[key]);
