import { ChevronsDownUp, ChevronsUpDown, MoveHorizontal, ZoomIn, ZoomOut } from "lucide-react";
import { memo } from "react";
import { IconButton } from "../../shell/kit/index.ts";
import type { TimelineProps } from "../inputs.ts";
import { useView, type Viewport } from "./view/viewport.ts";

export interface CornerProps extends Pick<TimelineProps, "playback" | "collapsed" | "onToggleCollapsed"> {
  viewport: Viewport;
}

/** Above the track labels: how much of time and of the tracks is shown. */
export const Corner = memo(function Corner({
  viewport,
  playback,
  collapsed,
  onToggleCollapsed,
}: CornerProps) {
  const isFitted = useView(viewport, (view) => view.isFitted);
  const goesBack = useView(viewport, (view) => view.isFitted && view.hasZoomBefore);
  const isClosest = useView(
    viewport,
    ({ range, total, minVisible }) => range.visible <= Math.min(total, minVisible) + 0.5,
  );
  const density = collapsed ? "Expand all tracks" : "Minimise all tracks";
  return (
    <div className="flex h-full items-center gap-0.5 px-1.5 text-muted">
      <IconButton
        size="sm"
        icon={<MoveHorizontal />}
        label="Fit the whole timeline"
        tooltip={goesBack ? "Back to previous zoom (\\)" : "Fit the whole timeline (\\)"}
        pressed={isFitted}
        onClick={() => viewport.toggleFit()}
      />
      <IconButton
        size="sm"
        icon={<ZoomOut />}
        label="Zoom out"
        tooltip="Zoom out (-)"
        disabled={isFitted}
        onClick={() => viewport.zoomStep("out", playback.state.frame)}
      />
      <IconButton
        size="sm"
        icon={<ZoomIn />}
        label="Zoom in"
        tooltip="Zoom in (=)"
        disabled={isClosest}
        onClick={() => viewport.zoomStep("in", playback.state.frame)}
      />
      <span className="flex-1" />
      <IconButton
        size="sm"
        icon={collapsed ? <ChevronsUpDown /> : <ChevronsDownUp />}
        label={density}
        pressed={collapsed}
        onClick={onToggleCollapsed}
      />
    </div>
  );
});
