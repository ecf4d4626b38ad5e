import type { NodePreview } from "../../../../src/shared/studio-protocol.ts";
import type { TrackPlacement } from "../../../../src/shared/timeline/index.ts";
import type { FilePeaks } from "../../../../src/shared/media/file-peaks.ts";
import { MIN_CLIP_WIDTH } from "../dimensions.ts";
import type { DrawnStretch } from "../view/viewport.ts";
import { addCorners, paintClip, type Colours } from "./paint-clip.ts";

/** While a zoom goes on, a lane is painted anew at every so many steps, or sooner when it would be stretched more. */
const TURNS = 3;
const MAX_STRETCHING = 1.12;

export interface PaintedLane {
  placements: readonly TrackPlacement[];
  /** The frame of the track that stands at 0. */
  origin: number;
  drawn: DrawnStretch;
  /** Of a clip, in pixels. */
  height: number;
  isMinimised: boolean;
  previews: ReadonlyMap<string, NodePreview>;
  peaks: ReadonlyMap<string, FilePeaks>;
  disabledClipIds: ReadonlySet<string>;
  /** Every clip but this one is dimmed. */
  onlyClipId: string | null;
}

/** Paints the pictures and sounds of a lane's clips. */
export class LanePainter {
  static #count = 0;
  readonly #turn = LanePainter.#count++;
  readonly #canvas: HTMLCanvasElement;
  /** What is on the canvas, and where that lies on the axis, in pixels. */
  #painted: { drawn: DrawnStretch; left: number; width: number } | null = null;

  constructor(canvas: HTMLCanvasElement) {
    this.#canvas = canvas;
  }

  /**
   * For another stretch of time, when nothing else has changed. Lanes take turns in being painted for the steps of a
   * zoom, and meanwhile their pictures are stretched a little: nobody sees it in passing, and it saves half the work.
   */
  follow(lane: PaintedLane): void {
    const { drawn } = lane;
    const painted = this.#painted;
    if (painted?.drawn === drawn) return;
    const scale = drawn.pixelsPerFrame / (painted?.drawn.pixelsPerFrame ?? 0);
    const isFar = scale > MAX_STRETCHING || scale < 1 / MAX_STRETCHING;
    if (!painted || isFar || !drawn.isForMoment || (drawn.step + this.#turn) % TURNS === 0) {
      this.paint(lane);
    } else {
      this.#place(painted.left * scale, painted.width * scale);
    }
  }

  paint(lane: PaintedLane): void {
    const { drawn, height, origin } = lane;
    const { pixelsPerFrame } = drawn;
    const left = Math.floor(drawn.from * pixelsPerFrame);
    const width = Math.ceil(drawn.to * pixelsPerFrame) - left;
    const draw = this.#clear(width, height);
    const colours = coloursNow();

    // Places are rounded to pixels of the screen, as the browser does it with the clips' frames.
    const ratio = devicePixelRatio;
    const snap = (x: number) => Math.round(x * ratio) / ratio;
    const corners = new Path2D();
    for (const { sceneId, from, durationInFrames } of lane.placements) {
      const start = (from - origin) * pixelsPerFrame;
      const end = start + Math.max(MIN_CLIP_WIDTH, durationInFrames * pixelsPerFrame - 1);
      const preview = lane.previews.get(sceneId);
      if (!preview || end <= left || start >= left + width) continue;
      const isDisabled = lane.disabledClipIds.has(sceneId);
      const isBeside = lane.onlyClipId !== null && lane.onlyClipId !== sceneId;
      const place = { left: snap(start) - left, width: snap(end) - snap(start), height };
      paintClip(draw, {
        ...place,
        preview,
        peaks: lane.peaks,
        durationInFrames,
        pixelsPerFrame,
        from: 0,
        to: width,
        isMinimised: lane.isMinimised,
        isDisabled,
        opacity: (isDisabled ? 0.55 : 1) * (isBeside ? 0.45 : 1),
        isForMoment: drawn.isForMoment,
        colours,
      });
      addCorners(corners, place);
    }
    draw.globalAlpha = 1;
    draw.globalCompositeOperation = "destination-out";
    draw.fill(corners, "evenodd");

    this.#painted = { drawn, left, width: this.#canvas.width / ratio };
    this.#place(left, this.#painted.width);
  }

  #place(left: number, width: number): void {
    this.#canvas.style.left = `${left}px`;
    this.#canvas.style.width = `${width}px`;
  }

  /** An empty canvas of at least this size in pixels. It only grows: fresh memory is dear. */
  #clear(width: number, height: number): CanvasRenderingContext2D {
    const canvas = this.#canvas;
    const draw = canvas.getContext("2d")!;
    const [wide, tall] = [Math.ceil(width * devicePixelRatio), Math.round(height * devicePixelRatio)];
    if (canvas.width < wide || canvas.height !== tall) {
      canvas.width = wide;
      canvas.height = tall;
      canvas.style.height = `${height}px`;
    } else {
      draw.resetTransform();
      draw.clearRect(0, 0, canvas.width, canvas.height);
    }
    draw.globalCompositeOperation = "source-over";
    draw.scale(devicePixelRatio, devicePixelRatio);
    return draw;
  }
}

const themes = new Map<string, Colours>();

/** A canvas knows no custom properties, and asking for them takes a moment: it is done once for each theme. */
function coloursNow(): Colours {
  const isDark = document.documentElement.classList.contains("dark");
  const theme = `${isDark} ${matchMedia("(forced-colors: active)").matches}`;
  const known = themes.get(theme);
  if (known) return known;
  const style = getComputedStyle(document.documentElement);
  const colours: Colours = {
    ground: style.getPropertyValue("--panel"),
    soundGround: style.getPropertyValue("--accent-soft"),
    accent: style.getPropertyValue("--accent"),
    muted: style.getPropertyValue("--muted"),
    shade: style.getPropertyValue("--picture-shade"),
    waveOnPicture: style.getPropertyValue("--picture-wave"),
  };
  themes.set(theme, colours);
  return colours;
}
