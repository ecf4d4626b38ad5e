import {
  useEffect,
  useEffectEvent,
  useRef,
  useState,
  type PointerEvent as Press,
  type RefObject,
} from "react";
import type { TrackPlacement } from "../../../../src/shared/timeline/index.ts";
import type { TimelineProps } from "../../inputs.ts";
import { DRAG_THRESHOLD_PX } from "../dimensions.ts";
import type { TrackRow } from "../tracks/rows.ts";

export type DragMode = "move" | "trimStart" | "trimEnd";

interface Grab {
  mode: DragMode;
  pointerId: number;
  /** Where the pointer was pressed, and the frame under it. */
  x: number;
  y: number;
  frame: number;
  /** The clip as it lay then. */
  clip: TrackPlacement;
  /** The track that it would be dropped on. */
  trackId: string;
  /** Until the pointer has gone some way, a press is a click. */
  state: "pressed" | "dragging" | "cancelled";
}

export interface ClipDragOptions extends Pick<
  TimelineProps,
  "playback" | "snap" | "previewMove" | "previewTrim" | "previewTrimStart" | "onDragEnd" | "onSelect"
> {
  /**
   * Holds the pointer during a drag, also over the stage and outside the window. A clip can't: it is drawn anew on
   * the lane that it moves to.
   */
  holder: RefObject<HTMLElement | null>;
  frameAt: (clientX: number) => number;
  /** The nearest lane. */
  rowAt: (clientY: number) => TrackRow;
}

/** Moves and trims clips with the pointer. Every preview starts from how things were before the drag. */
export function useClipDrag(options: ClipDragOptions) {
  const grab = useRef<Grab>(null);
  const hasJustEnded = useRef(false);
  const [dragging, setDragging] = useState<DragMode | null>(null);

  const end = (commit: boolean) => {
    setDragging(null);
    options.onDragEnd(commit);
  };

  const preview = (held: Grab, event: PointerEvent) => {
    const { sceneId, from, durationInFrames } = held.clip;
    const moved = Math.round(options.frameAt(event.clientX) - held.frame);
    if (held.mode === "trimEnd") {
      options.previewTrim({ sceneId, durationInFrames: Math.max(1, durationInFrames + moved) });
    } else if (held.mode === "trimStart") {
      options.previewTrimStart({ sceneId, startFrame: from + moved });
    } else {
      const row = options.rowAt(event.clientY);
      if (!row.isLocked) held.trackId = row.track.id;
      options.previewMove({
        sceneId,
        targetTrackId: held.trackId,
        startFrame: Math.max(0, from + moved),
        playheadFrame: options.playback.state.frame,
        snap: options.snap && !event.altKey,
      });
    }
  };

  const release = useEffectEvent((event: PointerEvent) => {
    const held = grab.current;
    if (held?.pointerId !== event.pointerId) return;
    grab.current = null;
    if (held.state === "pressed") return;
    // The browser takes what follows for a click on whatever lies here now.
    hasJustEnded.current = true;
    setTimeout(() => (hasJustEnded.current = false));
    if (held.state === "cancelled") return;
    end(event.type !== "pointercancel");
    options.onSelect(held.clip.sceneId);
  });

  const move = useEffectEvent((event: PointerEvent) => {
    const held = grab.current;
    if (held?.pointerId !== event.pointerId || held.state === "cancelled") return;
    if (event.buttons === 0) return release(event);
    if (held.state === "pressed") {
      const way = Math.max(Math.abs(event.clientX - held.x), Math.abs(event.clientY - held.y));
      if (way < DRAG_THRESHOLD_PX) return;
      held.state = "dragging";
      options.holder.current?.setPointerCapture(event.pointerId);
      setDragging(held.mode);
    }
    preview(held, event);
  });

  /** Returns whether there was a drag. */
  const cancel = useEffectEvent((): boolean => {
    if (grab.current?.state !== "dragging") return false;
    grab.current.state = "cancelled";
    end(false);
    return true;
  });

  useEffect(() => {
    // The drag is over before the screen's own shortcuts hear of the key, which then isn't theirs.
    const onKeyDown = (event: KeyboardEvent) => event.key === "Escape" && cancel() && event.preventDefault();
    const listening = new AbortController();
    const { signal } = listening;
    addEventListener("pointermove", (event) => move(event), { signal });
    addEventListener("pointerup", (event) => release(event), { signal });
    addEventListener("pointercancel", (event) => release(event), { signal });
    addEventListener("keydown", onKeyDown, { signal, capture: true });
    return () => {
      listening.abort();
      cancel();
    };
  }, []);

  return {
    dragging,
    /** Then the click that follows isn't one. */
    hasJustEnded: () => hasJustEnded.current,
    press(
      { pointerId, clientX: x, clientY: y, target }: Press,
      mode: DragMode,
      clip: TrackPlacement,
      trackId: string,
    ) {
      // The browser hands the pointer to this page only from the next event on, and that may already be elsewhere.
      (target as Element).setPointerCapture(pointerId);
      const frame = options.frameAt(x);
      grab.current = { mode, pointerId, x, y, frame, clip, trackId, state: "pressed" };
    },
  };
}
