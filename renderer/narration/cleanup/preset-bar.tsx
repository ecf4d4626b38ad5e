import { Check, ChevronDown, Ellipsis, Star } from "lucide-react";
import { useState, type ReactNode } from "react";
import type { CleanupSettings } from "../../../src/shared/narration/cleanup.ts";
import {
  allPresets,
  CLEANUP_PRESETS,
  NATURAL_PRESET_ID,
  presetById,
  type CleanupPreset,
  type CleanupPresetState,
} from "../../../src/shared/narration/presets.ts";
import { api } from "../../api.ts";
import {
  Badge,
  Button,
  classes,
  ConfirmDialog,
  IconButton,
  Menu,
  MenuItem,
  MenuSeparator,
  Popover,
  type Confirmation,
} from "../../shell/kit/index.ts";
import { showFailure } from "../requests.ts";
import { NameDialog, type NameRequest } from "./name-dialog.tsx";
import { isModified } from "./settings.ts";

interface PresetBarProps {
  settings: CleanupSettings;
  preset: CleanupPreset | undefined;
  presets: CleanupPresetState;
  disabled: boolean;
  onApply: (preset: CleanupPreset) => void;
  onPresets: (presets: CleanupPresetState) => void;
}

export function PresetBar({ settings, preset, presets, disabled, onApply, onPresets }: PresetBarProps) {
  const [isOpen, setOpen] = useState(false);
  const [naming, setNaming] = useState<NameRequest>();
  const [confirmation, setConfirmation] = useState<Confirmation>();
  const modified = isModified(settings, preset);
  const defaultId = presets.defaultId ?? NATURAL_PRESET_ID;
  const own = allPresets(presets.saved).filter(({ builtIn }) => !builtIn);

  /** Resolves with whether the request worked. */
  async function store(request: Promise<CleanupPresetState>): Promise<boolean> {
    try {
      onPresets(await request);
      return true;
    } catch (error) {
      showFailure(error);
      return false;
    }
  }
  async function save(name: string, id: string | undefined): Promise<CleanupPresetState> {
    const answer = await api.narration.saveCleanupPreset({ id, name, settings });
    const saved = presetById(answer.id, answer.state.saved);
    if (saved) onApply(saved);
    return answer.state;
  }
  const setDefault = (id: string | null) => void store(api.narration.setDefaultCleanupPreset(id));
  const askToDelete = ({ id, name }: CleanupPreset) =>
    setConfirmation({
      title: `Delete “${name}”?`,
      description:
        "The preset is removed from every project. Narrations already using its settings keep them.",
      confirm: "Delete preset",
      run: () => store(api.narration.deleteCleanupPreset(id)),
    });

  const closing = (action: () => void) => () => {
    setOpen(false);
    action();
  };
  const row = (one: CleanupPreset) => (
    <PresetRow
      key={one.id}
      preset={one}
      current={one.id === preset?.id}
      isDefault={one.id === defaultId}
      onChoose={closing(() => onApply(one))}
    >
      {!one.builtIn && (
        <Menu
          align="end"
          trigger={
            <IconButton
              size="sm"
              label={`More for ${one.name}`}
              tooltip=""
              icon={<Ellipsis />}
              className="mr-1"
            />
          }
        >
          <MenuItem onSelect={closing(() => setNaming({ rename: one }))}>Rename…</MenuItem>
          <MenuItem onSelect={() => setDefault(one.id === defaultId ? null : one.id)}>
            {one.id === defaultId ? "Stop using for new narrations" : "Use for new narrations"}
          </MenuItem>
          <MenuSeparator />
          <MenuItem danger onSelect={closing(() => askToDelete(one))}>
            Delete…
          </MenuItem>
        </Menu>
      )}
    </PresetRow>
  );

  return (
    <div className="flex items-center gap-2">
      <span className="text-sm text-muted">Preset</span>
      <Popover
        label="Presets"
        width={360}
        flush
        open={isOpen}
        onOpenChange={setOpen}
        trigger={
          <Button disabled={disabled} className="max-w-72 min-w-44 justify-between!">
            <span className="truncate">{preset?.name ?? "Custom"}</span>
            <ChevronDown className="size-3.5! text-muted" />
          </Button>
        }
      >
        <div className="p-1">
          <h3 className={HEADING}>Built-in</h3>
          {CLEANUP_PRESETS.map(row)}
          <h3 className={HEADING}>Your presets</h3>
          {own.map(row)}
          {own.length === 0 && (
            <p className="px-2 pb-2 text-xs text-muted">
              Set the dials the way you like them, then choose Save as preset.
            </p>
          )}
        </div>
        {preset?.builtIn && preset.id !== defaultId && (
          <div className="border-t border-line p-1">
            <Button
              variant="ghost"
              icon={<Star />}
              onClick={() => setDefault(preset.id)}
              className="w-full justify-start! px-2!"
            >
              {`Use ${preset.name} for new narrations`}
            </Button>
          </div>
        )}
      </Popover>
      {modified && <Badge tone="warning">Modified</Badge>}
      <span className="flex-1" />
      {preset && (
        <Button variant="ghost" disabled={disabled || !modified} onClick={() => onApply(preset)}>
          Reset
        </Button>
      )}
      <Button
        disabled={disabled}
        onClick={() => setNaming({ update: modified && !preset?.builtIn ? preset : undefined })}
      >
        Save as preset
      </Button>
      <NameDialog
        request={naming}
        onSubmit={(name, id) =>
          store(naming?.rename ? api.narration.renameCleanupPreset(id!, name) : save(name, id))
        }
        onClose={() => setNaming(undefined)}
      />
      <ConfirmDialog confirmation={confirmation} onClose={() => setConfirmation(undefined)} />
    </div>
  );
}

const HEADING = "px-2 pt-2 pb-1 text-2xs font-medium text-muted";

interface PresetRowProps {
  preset: CleanupPreset;
  current: boolean;
  isDefault: boolean;
  onChoose: () => void;
  /** Its menu. */
  children: ReactNode;
}

const PresetRow = ({ preset, current, isDefault, onChoose, children }: PresetRowProps) => (
  <div className={classes("flex items-center rounded-sm", current ? "bg-accent-soft" : "hover:bg-hover")}>
    <button
      type="button"
      aria-current={current || undefined}
      onClick={onChoose}
      className="flex min-w-0 flex-1 gap-2 rounded-sm px-2 py-1.5 text-left -outline-offset-2"
    >
      <Check size={16} className={classes("mt-px shrink-0 text-accent-ink", !current && "invisible")} />
      <span className="min-w-0">
        <span className="block truncate font-medium">
          {preset.name} {isDefault && <span className="font-normal text-muted">· default</span>}
        </span>
        <span className="block text-xs text-muted">{preset.description}</span>
      </span>
    </button>
    {children}
  </div>
);
