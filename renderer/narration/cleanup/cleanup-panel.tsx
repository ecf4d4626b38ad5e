import type { CleanupPresetState } from "../../../src/shared/narration/presets.ts";
import type { NarrationStep } from "../../../src/shared/narration/session.ts";
import { cardClass } from "../layout.tsx";
import type { CleanupChoice } from "../narration.ts";
import { AdvancedGroups, MainDials } from "./controls.tsx";
import { PresetBar } from "./preset-bar.tsx";
import { PreviewTransport } from "./preview.tsx";
import { choiceOf, currentPreset } from "./settings.ts";

interface CleanupPanelProps {
  slug: string;
  steps: readonly NarrationStep[];
  choice: CleanupChoice;
  presets: CleanupPresetState;
  /** The settings can't be changed; they can still be heard. */
  disabled: boolean;
  onChange: (choice: CleanupChoice) => void;
  onPresets: (presets: CleanupPresetState) => void;
}

/** Stores presets itself; the settings are its owner's. */
export function CleanupPanel({
  slug,
  steps,
  choice,
  presets,
  disabled,
  onChange,
  onPresets,
}: CleanupPanelProps) {
  const settings = choice.cleanup;
  const preset = currentPreset(choice, presets.saved);
  const shared = { settings, preset, disabled };
  const set = (key: string, value: number | string) =>
    onChange({ cleanup: { ...settings, [key]: value }, cleanupPreset: preset?.id });
  return (
    <section aria-label="Clean-up settings" className={cardClass}>
      <div className="space-y-4 p-4">
        <div>
          <h3 className="font-semibold">Clean-up settings</h3>
          <p className="text-sm text-muted">
            Pick a preset, then play a section and fine-tune while it loops; each change is heard a moment
            later. Double-click a dial to put it back to the preset.
          </p>
        </div>
        <PresetBar
          {...shared}
          presets={presets}
          onApply={(chosen) => onChange(choiceOf(chosen))}
          onPresets={onPresets}
        />
        <MainDials {...shared} onChange={set} />
      </div>
      <AdvancedGroups {...shared} onChange={set} />
      <PreviewTransport slug={slug} steps={steps} settings={settings} />
    </section>
  );
}
