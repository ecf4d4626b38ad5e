import { ArrowLeft, ArrowRight, Ellipsis, ImagePlus, Maximize2, Trash2 } from "lucide-react";
import type { DragEvent } from "react";
import { formatSeconds } from "../../../src/shared/base/times.ts";
import type { Scene } from "../../../src/shared/workspace/storyboard.ts";
import { startReferenceDrag } from "../../assistant/index.ts";
import { classes, IconButton, Menu, MenuItem, MenuSeparator, Spinner } from "../../shell/kit/index.ts";
import { Frame } from "./frame.tsx";
import { sceneNumber, type SceneTiming } from "./scenes.ts";

interface SceneCardProps {
  scene: Scene;
  /** The video's slug. */
  video: string;
  index: number;
  count: number;
  timing: SceneTiming;
  aspect: number;
  selected: boolean;
  generating: boolean;
  framePending: boolean;
  dragging: boolean;
  dropTarget: boolean;
  onOpen: () => void;
  onFrame: () => void;
  onMove: (delta: number) => void;
  onDelete: () => void;
  onDragStart: () => void;
  onDragEnd: () => void;
  onDragOver: () => void;
  onDrop: () => void;
}

const CORNER = "absolute rounded-sm bg-picture-shade px-1.5 py-px font-mono text-2xs text-on-picture";

export function SceneCard({ scene, index, timing, ...card }: SceneCardProps) {
  const number = sceneNumber(index);
  /** One drag can reorder the board or, dropped on the chat, mention the scene. */
  const startDrag = (event: DragEvent) => {
    event.dataTransfer.setData("text/plain", scene.id);
    startReferenceDrag(event, {
      kind: "scene",
      id: scene.id,
      label: `Scene ${number} · ${scene.title}`,
      video: card.video,
      path: scene.image,
      detail: scene.keyPoint || scene.onScreenText || undefined,
    });
    card.onDragStart();
  };
  const accepting = (handler: () => void) => (event: DragEvent) => {
    event.preventDefault();
    handler();
  };
  return (
    <li
      draggable
      onDragStart={startDrag}
      onDragEnd={card.onDragEnd}
      onDragOver={accepting(card.onDragOver)}
      onDrop={accepting(card.onDrop)}
      className={classes(
        "relative scroll-m-4 rounded-lg border bg-raised shadow-low transition",
        card.dropTarget
          ? "border-accent ring-3 ring-accent"
          : card.selected
            ? "border-accent ring-3 ring-accent-ring"
            : "border-line hover:border-line-strong",
        card.dragging && "opacity-50",
      )}
    >
      <Frame scene={scene} aspect={card.aspect} pending={card.framePending} className="rounded-t-[9px]">
        <span className={`${CORNER} top-2 left-2`}>{number}</span>
        <span className={`${CORNER} bottom-2 left-2`}>{formatSeconds(timing.start)}</span>
        <span className={`${CORNER} right-2 bottom-2`}>~{Math.round(timing.seconds)}s</span>
        {card.generating && (
          <span className="absolute inset-x-0 top-1/2 flex -translate-y-1/2 items-center justify-center gap-2 bg-picture-shade py-2 text-xs font-medium text-on-picture backdrop-blur-sm">
            <Spinner size={14} />
            Generating the frame
          </span>
        )}
      </Frame>
      <div className="px-3 pt-2.5 pb-3">
        <h3 className="truncate pr-7 text-base font-medium">{scene.title || "Untitled scene"}</h3>
        <p className="mt-0.5 line-clamp-2 h-[2lh] text-sm text-muted">
          {scene.keyPoint || scene.visual || "No key point yet."}
        </p>
      </div>
      <button
        type="button"
        aria-label={`Open scene ${number}: ${scene.title}`}
        onClick={card.onOpen}
        className="absolute inset-0 rounded-lg"
      />
      <Menu
        align="end"
        trigger={
          <IconButton
            size="sm"
            label={`Scene ${number} actions`}
            tooltip=""
            icon={<Ellipsis />}
            className="absolute right-2 bottom-12 text-muted"
          />
        }
      >
        <MenuItem icon={<Maximize2 />} onSelect={card.onOpen}>
          Open details
        </MenuItem>
        <MenuItem icon={<ImagePlus />} onSelect={card.onFrame}>
          {scene.image ? "Regenerate frame" : "Generate frame"}
        </MenuItem>
        <MenuSeparator />
        <MenuItem icon={<ArrowLeft />} disabled={index === 0} onSelect={() => card.onMove(-1)}>
          Move earlier
        </MenuItem>
        <MenuItem icon={<ArrowRight />} disabled={index === card.count - 1} onSelect={() => card.onMove(1)}>
          Move later
        </MenuItem>
        <MenuSeparator />
        <MenuItem danger icon={<Trash2 />} onSelect={card.onDelete}>
          Delete scene
        </MenuItem>
      </Menu>
    </li>
  );
}
