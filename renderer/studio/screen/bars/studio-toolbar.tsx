import { ChevronRight, PanelRight } from "lucide-react";
import { Fragment } from "react";
import type { VideoFormat } from "../../../../src/shared/schema/browser.ts";
import {
  AspectThumb,
  classes,
  MenuChoice,
  MenuLabel,
  Select,
  ViewToolbar,
} from "../../../shell/kit/index.ts";
import { StageBar } from "../../../shell/workspace/index.ts";
import type { EditorState } from "../../model/index.ts";
import type { Level } from "../level.ts";
import { SaveBadge } from "./save-badge.tsx";

export interface StudioToolbarProps {
  path: Level["path"];
  /** Back out, to the scene at this place of the path. */
  onLeaveTo: (depth: number) => void;
  formats: readonly VideoFormat[];
  formatId: string;
  onFormat: (formatId: string) => void;
  save: Pick<EditorState, "saveState" | "saveError">;
  inspectorOpen: boolean;
  onToggleInspector: () => void;
}

export function StudioToolbar({
  path,
  onLeaveTo,
  formats,
  formatId,
  onFormat,
  save,
  inspectorOpen,
  onToggleInspector,
}: StudioToolbarProps) {
  const options = formats.map(({ id, aspectRatio, width, height }, index) => ({
    value: id,
    label: aspectRatio,
    icon: <AspectThumb width={width} height={height} size={14} />,
    detail: `${width}×${height}${index === 0 ? " · primary" : ""}`,
  }));
  return (
    <ViewToolbar
      title={path.length > 1 && <Breadcrumbs path={path} onLeaveTo={onLeaveTo} />}
      controls={
        <Select
          label="Format"
          variant="ghost"
          value={formatId}
          options={options}
          onChange={onFormat}
          className={path.length === 1 ? "-ml-2" : undefined}
        />
      }
      controlsMenu={
        <>
          <MenuLabel>Format</MenuLabel>
          <MenuChoice
            label="Format"
            value={formatId}
            onChange={onFormat}
            options={options.map(({ detail, ...option }) => ({ ...option, end: detail }))}
          />
        </>
      }
      aside={<SaveBadge state={save.saveState} error={save.saveError} />}
      actions={[
        {
          id: "inspector",
          label: inspectorOpen ? "Hide inspector" : "Show inspector",
          icon: <PanelRight />,
          emphasis: "ghost",
          pressed: inspectorOpen,
          onSelect: onToggleInspector,
        },
      ]}
      trailing={<StageBar stage="video" />}
    />
  );
}

const Breadcrumbs = ({ path, onLeaveTo }: Pick<StudioToolbarProps, "path" | "onLeaveTo">) => (
  <nav aria-label="Level" className="flex items-center gap-1">
    {path.map(({ title, clipId, isIsolated }, depth) => {
      const isCurrent = depth === path.length - 1;
      const look = classes(
        "max-w-48 truncate rounded-sm",
        isCurrent ? "font-medium text-ink" : "font-normal text-muted hover:text-ink",
      );
      const step = { className: look, "aria-current": isCurrent ? ("location" as const) : undefined };
      return (
        <Fragment key={clipId}>
          {depth > 0 && <ChevronRight size={14} className="shrink-0 text-faint" />}
          {isIsolated ? (
            <span {...step}>{title}</span>
          ) : (
            <button type="button" {...step} onClick={() => onLeaveTo(depth)}>
              {title}
            </button>
          )}
        </Fragment>
      );
    })}
  </nav>
);
