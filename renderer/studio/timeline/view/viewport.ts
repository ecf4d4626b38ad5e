import { useSyncExternalStore } from "react";
import { Store } from "../../../store.ts";
import { GUTTER } from "../dimensions.ts";
import { scopeIntro, type Intro, type Level } from "./level.ts";
import {
  clampView,
  endRoomPx,
  fitView,
  interpolateView,
  isFitted,
  minVisibleFrames,
  viewCenteredOn,
  ZOOM_STEP,
  zoomViewAround,
  type RangeLimits,
  type VisibleRange,
} from "./visible-range.ts";

const ZOOM_ANIMATION_MS = 180;
/** Until the lanes have been measured. */
const UNMEASURED_WIDTH = 600;
const MIN_PIXELS_PER_FRAME = 0.0001;
/** So far a browser places things to the pixel. Two hours come no closer than that allows. */
const MAX_CONTENT_PX = 2 ** 24;
/** How near the right end the playhead turns the page, and how far from the left end it then stands. Pixels. */
const PAGE_END_PX = 40;
const PAGE_START_PX = 80;
/** To each side of what the lanes show, as a share of it: room for the next steps of a zoom. */
const MOMENT_MARGIN = 0.12;
/** A zoom that has had no new step for so long is at rest. Milliseconds. */
const REST_MS = 100;

/**
 * The time for which pictures, sounds and ticks are drawn: what the lanes show, and as much again to each side. It is
 * the same object while the view moves within it, so that panning draws nothing.
 */
export interface DrawnStretch {
  /** Frames; they may lie outside the video. */
  from: number;
  to: number;
  pixelsPerFrame: number;
  /** One step of a zoom: little more than what the lanes show is drawn, and soon drawn anew. */
  isForMoment: boolean;
  /** How many were drawn before. */
  step: number;
}

/** The visible range and all that follows from it. Lengths are in frames, widths in pixels. */
export interface View extends RangeLimits {
  range: VisibleRange;
  fps: number;
  isFitted: boolean;
  /** Fitting a fitted view again leads back to a zoom. */
  hasZoomBefore: boolean;
  /** How the change to this level began; null when there is nothing to show of it. */
  intro: Intro | null;
  pixelsPerFrame: number;
  /** The lanes' width on the screen, and what of it the visible range takes. */
  width: number;
  frameWidth: number;
  /** From the start of the gutter to the end of the room after the last frame. */
  contentWidth: number;
  /** How far the lanes are scrolled. */
  offset: number;
  drawn: DrawnStretch;
}

const NOTHING_DRAWN: DrawnStretch = { from: 0, to: 0, pixelsPerFrame: 0, isForMoment: false, step: 0 };
const NO_LEVEL = { key: "", durationInFrames: 1, fps: 30 };

/**
 * Where each level was last looked at, for as long as the page lives. One that was shown as a whole isn't here: it may
 * be longer when it comes back.
 */
const remembered = new Map<string, VisibleRange>();

/**
 * Which part of its level the timeline shows. It lives outside React, because a zoom changes it on every display
 * frame; whoever has to follow subscribes.
 */
export class Viewport extends Store<View> {
  #level: Level | null = null;
  #width = UNMEASURED_WIDTH;
  /** How it was when the drag of a clip began. */
  #held: { total: number; wasFitted: boolean } | null = null;
  /** What fitting left behind. */
  #zoomBefore: VisibleRange | null = null;
  #intro: Intro | null = null;
  #animation = 0;
  /** Where an animation leads. */
  #target: VisibleRange | null = null;
  #restTimer: ReturnType<typeof setTimeout> | undefined;

  constructor() {
    super(layOut(fitView({ total: 1 }), { total: 1, fps: 30, width: UNMEASURED_WIDTH }));
  }

  /** The frame so many pixels right of where the gutter begins; it may lie outside the video. */
  frameAt(x: number): number {
    return (x - GUTTER) / this.state.pixelsPerFrame;
  }

  get #limits(): RangeLimits {
    const { total, minVisible } = this.state;
    return { total, minVisible };
  }

  // ── What there is to see ──────────────────────────────────────────────────────────────────────────────

  /** For after every drawing. Each level comes back as it was left; a fitted timeline stays fitted. */
  show(level: Level): void {
    const before = this.#level;
    const { range, total, isFitted: wasFitted } = this.state;
    const fitted = fitView({ total: level.durationInFrames });
    const held = this.#held;
    this.#level = level;
    if (level.key !== before?.key) {
      this.#held = null;
      this.#zoomBefore = null;
      this.#intro = before && scopeIntro(before, level);
      this.moveTo(remembered.get(level.key) ?? fitted);
    } else if (level.isDragging) {
      this.#held ??= { total, wasFitted };
      this.#apply(range);
    } else if (held) {
      this.#held = null;
      if (held.wasFitted && !isFitted({ view: range, total: level.durationInFrames })) this.animateTo(fitted);
      else this.#apply(range);
    } else if (level.durationInFrames !== before.durationInFrames) {
      this.moveTo(wasFitted ? fitted : range);
    } else if (level.fps !== before.fps) {
      this.#apply(range);
    }
  }

  resize(width: number): void {
    this.#width = width;
    this.#apply(this.state.range);
  }

  // ── Moving ────────────────────────────────────────────────────────────────────────────────────────────

  moveTo(range: VisibleRange): void {
    this.stop();
    this.#apply(range);
  }

  /** Where it is, in the middle of a move. */
  stop(): void {
    cancelAnimationFrame(this.#animation);
    this.#target = null;
  }

  animateTo(target: VisibleRange): void {
    this.stop();
    if (matchMedia("(prefers-reduced-motion: reduce)").matches) return this.#apply(target);
    const from = this.state.range;
    const to = clampView({ view: target, ...this.#limits });
    this.#target = to;
    const start = performance.now();
    const step = (now: number) => {
      const t = (now - start) / ZOOM_ANIMATION_MS;
      this.#apply(interpolateView({ from, to, t }));
      if (t < 1) this.#animation = requestAnimationFrame(step);
      else this.#target = null;
    };
    this.#animation = requestAnimationFrame(step);
  }

  /** Sideways, by so many pixels of the lanes. */
  panBy(pixels: number): void {
    const { range, pixelsPerFrame } = this.state;
    this.moveTo({ ...range, start: range.start + pixels / pixelsPerFrame });
  }

  /** The lanes were scrolled, if only to where this view already is. */
  scrolledTo(offset: number): void {
    const { range, pixelsPerFrame } = this.state;
    if (Math.abs(offset - this.state.offset) <= 0.5) return;
    this.#apply({ ...range, start: offset / pixelsPerFrame });
  }

  centreOn(frame: number): void {
    this.animateTo(viewCenteredOn({ view: this.state.range, frame, ...this.#limits }));
  }

  /** Turns the page when the playhead nears its end or has left it. */
  follow(playhead: number): void {
    const { range, pixelsPerFrame, isFitted } = this.state;
    if (isFitted || this.#held) return;
    const lastFrame = range.start + range.visible - PAGE_END_PX / pixelsPerFrame;
    if (playhead >= range.start && playhead <= lastFrame) return;
    this.moveTo({ ...range, start: playhead - PAGE_START_PX / pixelsPerFrame });
  }

  // ── Zooming ───────────────────────────────────────────────────────────────────────────────────────────

  /** Above 1 zooms in. The anchor keeps its place on the screen. */
  zoomBy(factor: number, anchor: number): void {
    this.moveTo(zoomViewAround({ view: this.state.range, factor, anchor, ...this.#limits }));
  }

  /** One step, around the playhead when it can be seen. Quick steps add up. */
  zoomStep(direction: "in" | "out", playhead: number): void {
    const range = this.#target ?? this.state.range;
    const sees = playhead >= range.start && playhead <= range.start + range.visible;
    const anchor = sees ? playhead : range.start + range.visible / 2;
    const factor = direction === "in" ? ZOOM_STEP : 1 / ZOOM_STEP;
    this.animateTo(zoomViewAround({ view: range, factor, anchor, ...this.#limits }));
  }

  /** Shows all; done again, it goes back to where that was asked. */
  toggleFit(): void {
    const view = this.#target ?? this.state.range;
    const { total } = this.state;
    if (!isFitted({ view, total })) {
      this.#zoomBefore = view;
      this.animateTo(fitView({ total }));
    } else if (this.#zoomBefore) {
      this.animateTo(this.#zoomBefore);
    }
  }

  // ── The result ────────────────────────────────────────────────────────────────────────────────────────

  #apply(range: VisibleRange, isAtRest = false): void {
    const { key, durationInFrames, fps } = this.#level ?? NO_LEVEL;
    const total = Math.max(1, durationInFrames, this.#held?.total ?? 0);
    const view = layOut(range, { total, fps, width: this.#width });
    view.hasZoomBefore = this.#zoomBefore !== null;
    view.intro = this.#intro;
    view.drawn = stretchFor(view, this.state.drawn, isAtRest);
    clearTimeout(this.#restTimer);
    if (view.drawn.isForMoment) {
      this.#restTimer = setTimeout(() => this.#apply(this.state.range, true), REST_MS);
    }
    if (view.isFitted) remembered.delete(key);
    else remembered.set(key, view.range);
    if (!isSame(view, this.state)) this.set(view);
  }

  dispose(): void {
    this.stop();
    clearTimeout(this.#restTimer);
  }
}

function layOut(
  asked: VisibleRange,
  { total, fps, width }: { total: number; fps: number; width: number },
): View {
  const endRoom = endRoomPx({ width });
  const frameWidth = Math.max(1, width - GUTTER - endRoom);
  const minVisible = Math.max(
    minVisibleFrames({ lanePx: frameWidth, fps }),
    (frameWidth * total) / MAX_CONTENT_PX,
  );
  const range = clampView({ view: asked, total, minVisible });
  const pixelsPerFrame = Math.max(MIN_PIXELS_PER_FRAME, frameWidth / range.visible);
  return {
    range,
    total,
    minVisible,
    fps,
    isFitted: isFitted({ view: range, total }),
    hasZoomBefore: false,
    intro: null,
    pixelsPerFrame,
    width,
    frameWidth,
    contentWidth: GUTTER + total * pixelsPerFrame + endRoom,
    offset: range.start * pixelsPerFrame,
    drawn: NOTHING_DRAWN,
  };
}

/** Goes on with what is drawn as long as it will do. */
function stretchFor(
  { offset, width, pixelsPerFrame }: View,
  drawn: DrawnStretch,
  isAtRest: boolean,
): DrawnStretch {
  const from = (offset - GUTTER) / pixelsPerFrame;
  const page = width / pixelsPerFrame;
  const isForMoment = !isAtRest && pixelsPerFrame !== drawn.pixelsPerFrame;
  const isDrawn = drawn.from <= from && drawn.to >= from + page;
  if (isDrawn && pixelsPerFrame === drawn.pixelsPerFrame && !(isAtRest && drawn.isForMoment)) return drawn;
  const beside = isForMoment ? page * MOMENT_MARGIN : page;
  const step = drawn.step + 1;
  return { from: from - beside, to: from + page + beside, pixelsPerFrame, isForMoment, step };
}

const isSame = (a: View, b: View) =>
  a.drawn === b.drawn &&
  a.range.start === b.range.start &&
  a.range.visible === b.range.visible &&
  a.total === b.total &&
  a.fps === b.fps &&
  a.hasZoomBefore === b.hasZoomBefore &&
  a.intro === b.intro &&
  a.width === b.width;

/** Part of the view that a component draws. It must be the same value while nothing of it has changed. */
export const useView = <Part>(viewport: Viewport, select: (view: View) => Part): Part =>
  useSyncExternalStore(viewport.subscribe, () => select(viewport.state));
