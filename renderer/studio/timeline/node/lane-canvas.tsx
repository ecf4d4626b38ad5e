import { useEffect, useEffectEvent, useLayoutEffect, useRef } from "react";
import type { NodePreview } from "../../../../src/shared/studio.ts";
import type { TrackPlacement } from "../../../../src/shared/timeline/index.ts";
import { useTheme, type FilePeaks } from "../../../kit/index.ts";
import { MIN_CLIP_WIDTH, NODE_INSET } from "../dimensions.ts";
import type { DrawnStretch } from "../view/viewport.ts";
import { addCorners, paintClip, type Colours } from "./paint-clip.ts";
import { pictures } from "./pictures.ts";

/** Around what can be seen of the lanes. */
const NEAR = "160px 0px";

export interface LaneCanvasProps {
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

/**
 * The pictures and sounds of a lane's clips. They lie on one canvas below the clips themselves, because a zoom changes
 * all of them on every display frame, which is too much for elements.
 */
export function LaneCanvas(props: LaneCanvasProps) {
  const canvas = useRef<HTMLCanvasElement>(null);
  const { resolved: theme } = useTheme();
  const isNear = useRef(true);
  const paint = useEffectEvent(() => isNear.current && paintLane(canvas.current!, props));
  const { placements, origin, drawn, height, previews, peaks, disabledClipIds, onlyClipId } = props;
  useLayoutEffect(
    () => void paint(),
    [placements, origin, drawn, height, previews, peaks, disabledClipIds, onlyClipId],
  );
  useEffect(() => pictures.subscribe(() => void paint()), []);
  // A lane that is scrolled out of sight is painted when it comes near again.
  useEffect(() => {
    const look = ([entry]: IntersectionObserverEntry[]) => {
      isNear.current = entry!.isIntersecting;
      paint();
    };
    const observer = new IntersectionObserver(look, { scrollMargin: NEAR } as IntersectionObserverInit);
    observer.observe(canvas.current!);
    return () => observer.disconnect();
  }, []);
  // The page takes on its theme only after this has been drawn.
  useEffect(() => void paint(), [theme]);
  return <canvas ref={canvas} style={{ top: NODE_INSET }} className="absolute" />;
}

function paintLane(canvas: HTMLCanvasElement, lane: LaneCanvasProps): void {
  const { drawn, height, origin } = lane;
  const { pixelsPerFrame } = drawn;
  const left = Math.floor(drawn.from * pixelsPerFrame);
  const width = Math.ceil(drawn.to * pixelsPerFrame) - left;
  const draw = prepare(canvas, width, height);
  const colours = coloursNow();
  canvas.style.left = `${left}px`;

  // Places are rounded to pixels of the screen, as the browser does it with the clips' frames.
  const corners = new Path2D();
  const ratio = devicePixelRatio;
  const snap = (x: number) => Math.round(x * ratio) / ratio;
  for (const { sceneId, from, durationInFrames } of lane.placements) {
    const start = (from - origin) * pixelsPerFrame;
    const end = start + Math.max(MIN_CLIP_WIDTH, durationInFrames * pixelsPerFrame - 1);
    const preview = lane.previews.get(sceneId);
    if (!preview || end <= left || start >= left + width) continue;
    const isDisabled = lane.disabledClipIds.has(sceneId);
    const isBeside = lane.onlyClipId !== null && lane.onlyClipId !== sceneId;
    addCorners(corners, snap(start) - left, snap(end) - snap(start), height);
    paintClip(draw, {
      preview,
      peaks: lane.peaks,
      durationInFrames,
      pixelsPerFrame,
      left: snap(start) - left,
      width: snap(end) - snap(start),
      height,
      from: 0,
      to: width,
      isMinimised: lane.isMinimised,
      isDisabled,
      opacity: (isDisabled ? 0.55 : 1) * (isBeside ? 0.45 : 1),
      isForMoment: drawn.isForMoment,
      colours,
    });
  }
  draw.filter = "none";
  draw.globalAlpha = 1;
  draw.globalCompositeOperation = "destination-out";
  draw.fill(corners, "evenodd");
}

/** An empty canvas of at least this size in pixels. It only grows: fresh memory is dear. */
function prepare(canvas: HTMLCanvasElement, width: number, height: number): CanvasRenderingContext2D {
  const draw = canvas.getContext("2d")!;
  const [wide, tall] = [Math.ceil(width * devicePixelRatio), Math.round(height * devicePixelRatio)];
  if (canvas.width < wide || canvas.height !== tall) {
    canvas.width = wide;
    canvas.height = tall;
  } else {
    draw.resetTransform();
    draw.clearRect(0, 0, canvas.width, canvas.height);
  }
  canvas.style.width = `${canvas.width / devicePixelRatio}px`;
  canvas.style.height = `${height}px`;
  draw.globalCompositeOperation = "source-over";
  draw.scale(devicePixelRatio, devicePixelRatio);
  return draw;
}

const themes = new Map<boolean, Colours>();

/** A canvas knows no custom properties, and asking for them takes a moment: it is done once for each theme. */
function coloursNow(): Colours {
  const isDark = document.documentElement.classList.contains("dark");
  const known = themes.get(isDark);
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
  themes.set(isDark, colours);
  return colours;
}
