import { useLayoutEffect, useRef, useState, type ReactNode } from "react";
import type { StudioPresence } from "../../../../src/shared/assistant/chat.ts";
import { classes } from "../../../shell/kit/index.ts";
import { useStore } from "../../../store.ts";
import { clampDockHeight, DOCK_DEFAULT_HEIGHT, DOCK_MIN_HEIGHT } from "./dock-height.ts";
import type { VideoProblems } from "../problems.ts";
import { RowResizer } from "../../row-resizer.tsx";
import type { VideoLayout } from "../video-layout.ts";

export type DockPanel = StudioPresence["panel"];

/** The lower part of the screen, as high as the person has made it and the window allows. */
export function Dock({ layout, children }: { layout: VideoLayout; children: ReactNode }) {
  const { dockHeight } = useStore(layout);
  const box = useRef<HTMLDivElement>(null);
  const [shellHeight, setShellHeight] = useState<number>();
  useLayoutEffect(() => {
    const screen = box.current!.parentElement!;
    const measure = () => setShellHeight(screen.clientHeight);
    measure();
    const observer = new ResizeObserver(measure);
    observer.observe(screen);
    return () => observer.disconnect();
  }, []);

  const clamp = (height: number) =>
    shellHeight === undefined ? height : clampDockHeight({ height, shellHeight });
  const height = clamp(dockHeight);
  return (
    <>
      <RowResizer
        label="Resize timeline"
        height={height}
        min={DOCK_MIN_HEIGHT}
        max={clamp(Infinity)}
        defaultHeight={DOCK_DEFAULT_HEIGHT}
        grows="up"
        onResize={(wanted, done) => layout.resizeDock(clamp(wanted), done)}
      />
      <div ref={box} data-dock style={{ height }} className="flex shrink-0 flex-col bg-panel">
        {children}
      </div>
    </>
  );
}

export interface DockTabsProps {
  panel: DockPanel;
  onChange: (panel: DockPanel) => void;
  problems: VideoProblems;
}

/** What the dock shows, with the number of errors, or else of warnings. */
export function DockTabs({ panel, onChange, problems: { diagnostics, errors } }: DockTabsProps) {
  const count = errors.length || diagnostics.length;
  return (
    <div role="tablist" aria-label="Panel" className="flex h-full gap-1">
      <DockTab active={panel === "timeline"} onSelect={() => onChange("timeline")}>
        Timeline
      </DockTab>
      <DockTab active={panel === "problems"} onSelect={() => onChange("problems")}>
        Problems
        {count > 0 && (
          <span
            className={classes(
              "grid h-4 min-w-4 place-items-center rounded-full px-1 text-[10px] leading-none font-semibold tabular-nums",
              errors.length > 0 ? "bg-danger text-on-accent" : "bg-warning-soft text-warning-ink",
            )}
          >
            {count}
          </span>
        )}
      </DockTab>
    </div>
  );
}

const DockTab = ({
  active,
  onSelect,
  children,
}: {
  active: boolean;
  onSelect: () => void;
  children: ReactNode;
}) => (
  <button
    type="button"
    role="tab"
    aria-selected={active}
    onClick={onSelect}
    className={classes(
      "flex items-center gap-1.5 border-b-2 px-2 text-xs transition-colors -outline-offset-2!",
      active ? "border-accent font-medium text-ink" : "border-transparent text-muted hover:text-ink",
    )}
  >
    {children}
  </button>
);
