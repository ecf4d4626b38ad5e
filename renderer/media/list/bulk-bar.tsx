import { FolderInput, Trash2, WandSparkles, X } from "lucide-react";
import type { Scene } from "../../../src/shared/workspace/storyboard.ts";
import { Button, IconButton, Menu } from "../../shell/kit/index.ts";
import { SCENE_MENU_WIDTH, SceneMenuContent } from "../entry/controls.tsx";
import type { MediaEntry } from "../model/entry.ts";
import { Divider } from "./filter-bar.tsx";

/** Without icons and dividers, the bar fits one line of the smallest window. */
const ACTION = "px-2! @max-xl:[&_svg]:hidden";

interface BulkBarProps {
  selected: readonly MediaEntry[];
  scenes: readonly Scene[];
  disabled: boolean;
  onGenerate: (entries: MediaEntry[]) => void;
  onMove: (entries: MediaEntry[], sceneId: string | null) => void;
  onRemove: (entries: MediaEntry[]) => void;
  onClear: () => void;
}

/** Floats over the list while anything is selected. */
export function MediaBulkBar({
  selected,
  scenes,
  disabled,
  onGenerate,
  onMove,
  onRemove,
  onClear,
}: BulkBarProps) {
  const generatable = selected.filter(({ status, busy }) => status === "generate" && !busy);
  const movable = selected.filter((entry) => entry.movable);
  const [place, ...otherPlaces] = new Set(movable.map(({ sceneId }) => sceneId));
  /** A button says how many it acts on when that isn't all of them. */
  const action = (label: string, { length }: MediaEntry[]) => ({
    variant: "ghost" as const,
    disabled: disabled || length === 0,
    className: ACTION,
    children: length > 0 && length < selected.length ? `${label} (${length})` : label,
  });
  return (
    <div className="@container pointer-events-none absolute inset-x-2 bottom-4 flex justify-center">
      <div
        role="toolbar"
        aria-label="Selected media"
        className="pointer-events-auto flex flex-wrap items-center justify-center gap-0.5 rounded-lg bg-raised p-1.5 shadow-menu @max-xl:*:aria-hidden:hidden"
      >
        <span className="px-2 text-sm font-medium whitespace-nowrap tabular-nums">
          {selected.length} selected
        </span>
        <Divider />
        <Button
          {...action("Generate", generatable)}
          icon={<WandSparkles />}
          onClick={() => onGenerate(generatable)}
        />
        <Menu
          align="end"
          side="top"
          width={SCENE_MENU_WIDTH}
          trigger={<Button {...action("Move to scene", movable)} icon={<FolderInput />} />}
        >
          <SceneMenuContent
            scenes={scenes}
            value={otherPlaces.length === 0 ? place : undefined}
            onMove={(sceneId) => onMove(movable, sceneId)}
          />
        </Menu>
        <Button
          {...action("Remove", movable)}
          icon={<Trash2 />}
          onClick={() => onRemove(movable)}
          className={`${ACTION} text-danger-ink!`}
        />
        <Divider />
        <IconButton label="Clear selection" tooltip="Clear selection (Esc)" icon={<X />} onClick={onClear} />
      </div>
    </div>
  );
}
