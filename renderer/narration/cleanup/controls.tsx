import { ChevronRight } from "lucide-react";
import { useState } from "react";
import {
  CLEANUP_DEFAULTS,
  type CleanupControl,
  type CleanupSettings,
} from "../../../src/shared/narration/cleanup.ts";
import type { CleanupPreset } from "../../../src/shared/narration/presets.ts";
import { recall, remember } from "../../local-storage.ts";
import { classes, Knob, SegmentedField, SliderField, Tooltip } from "../../shell/kit/index.ts";
import { CLEANUP_GROUPS, controlsIn, differsInGroup, groupSummary } from "./settings.ts";

const OPEN_GROUPS_KEY = "narration.cleanup.openGroups";

interface ControlsProps {
  settings: CleanupSettings;
  preset: CleanupPreset | undefined;
  disabled: boolean;
  onChange: (key: CleanupControl["key"], value: number | string) => void;
}

export const MainDials = ({ settings, preset, disabled, onChange }: ControlsProps) => (
  <div className="grid grid-cols-4 gap-4">
    {controlsIn("main", settings)
      .filter((control) => control.kind === "number")
      .map(({ key, ...dial }) => (
        <Knob
          key={key}
          {...dial}
          size="md"
          value={settings[key]}
          defaultValue={(preset?.settings ?? CLEANUP_DEFAULTS)[key]}
          disabled={disabled}
          onChange={(value) => onChange(key, value)}
        />
      ))}
  </div>
);

function readOpen(): unknown[] {
  const stored = recall(OPEN_GROUPS_KEY);
  return Array.isArray(stored) ? stored : [];
}

export function AdvancedGroups(props: ControlsProps) {
  const { settings, preset } = props;
  const [open, setOpen] = useState(readOpen);
  const toggle = (id: string) => {
    const next = open.includes(id) ? open.filter((other) => other !== id) : [...open, id];
    setOpen(next);
    remember(OPEN_GROUPS_KEY, next);
  };
  return (
    <div className="divide-y divide-line border-y border-line">
      {CLEANUP_GROUPS.map(({ id, label }) => {
        const isOpen = open.includes(id);
        const changed = preset && differsInGroup(settings, preset, id) && `Changed from ${preset.name}`;
        return (
          <div key={id}>
            <button
              type="button"
              aria-expanded={isOpen}
              onClick={() => toggle(id)}
              className="flex h-9 w-full items-center gap-2 px-4 text-left -outline-offset-2 hover:bg-hover"
            >
              <ChevronRight
                size={14}
                className={classes("text-muted transition-transform", isOpen && "rotate-90")}
              />
              <span className="w-28 text-sm font-medium">{label}</span>
              <span className={classes("flex-1 truncate text-xs text-muted", isOpen && "invisible")}>
                {groupSummary(settings, id)}
              </span>
              {changed && (
                <Tooltip content={changed}>
                  <span role="img" aria-label={changed} className="size-2 rounded-full bg-accent" />
                </Tooltip>
              )}
            </button>
            {isOpen && (
              <div className="pr-4 pb-2 pl-9.5">
                {controlsIn(id, settings).map((control) => (
                  <ControlRow key={control.key} {...props} control={control} />
                ))}
              </div>
            )}
          </div>
        );
      })}
    </div>
  );
}

function ControlRow({
  control,
  settings,
  preset,
  disabled,
  onChange,
}: ControlsProps & { control: CleanupControl }) {
  const { key, label, help } = control;
  const isChanged = preset && preset.settings[key] !== settings[key];
  return (
    <Tooltip content={help} align="start">
      <div className="flex h-8 items-center gap-2">
        <span
          className={classes(
            "w-28 shrink-0 text-sm",
            isChanged ? "font-medium text-accent-ink" : "text-muted",
          )}
        >
          {label}
        </span>
        {control.kind === "number" ? (
          <SliderField
            label={label}
            min={control.min}
            max={control.max}
            step={control.step}
            format={control.format}
            value={settings[control.key]}
            disabled={disabled}
            onChange={(value) => onChange(key, value)}
          />
        ) : (
          <SegmentedField
            label={label}
            value={String(settings[key])}
            options={control.options.map(({ value, label }) => ({ value: String(value), label }))}
            disabled={disabled}
            onChange={(chosen) =>
              onChange(key, control.options.find(({ value }) => String(value) === chosen)!.value)
            }
          />
        )}
      </div>
    </Tooltip>
  );
}
