import {
  Component,
  useLayoutEffect,
  useMemo,
  useRef,
  useSyncExternalStore,
  type ComponentProps,
  type CSSProperties,
  type ReactNode,
} from "react";
import { clamp } from "../../src/shared/base/numbers.ts";
import type { VideoFormat, VideoManifest } from "../../src/shared/schema/manifest.ts";
import { StoryboardProvider, type VideoConfig } from "../engine/core/index.ts";
import { SurveyContext } from "../engine/media/use-registered.ts";
import { UnplayableContext } from "../engine/media/video.tsx";
import { ClipEffects } from "../media/clip-effects.tsx";
import { UnplayableFootage } from "../media/unplayable-footage.tsx";
import { ErrorCard } from "../modules/error-card.tsx";
import { describeThrown, reportStageError } from "../reports.ts";
import { RENDER_MODE, type StageState } from "../state.ts";
import { composeView } from "./compose.tsx";
import { frameTransform } from "./frame-transform.ts";

const drawUnplayable = (footage: ComponentProps<typeof UnplayableFootage>) => (
  <UnplayableFootage {...footage} />
);

/** `durationInFrames` is the length of what the view shows. */
type RootProps = StageState & { durationInFrames: number };

/** The page's picture: one frame of the video, in its own pixels. */
export function StageRoot(props: RootProps) {
  const { manifest, view } = props;
  const format = manifest?.formats.find(({ id }) => id === view.formatId) ?? manifest?.formats[0];
  return manifest && format ? <Picture {...props} manifest={manifest} format={format} /> : null;
}

function Picture({
  manifest,
  format,
  view,
  componentMap,
  loaded,
  frame,
  durationInFrames,
  playing,
  buffering,
  muted,
  assetVersion,
  fontVersion,
  backgrounds,
  transparentIsolation,
  surveying,
}: RootProps & { manifest: VideoManifest; format: VideoFormat }) {
  const { slug, fps } = manifest;
  const { id: formatId, width, height } = format;
  const config = useMemo(
    (): VideoConfig => ({ id: `${slug}-${formatId}`, fps, width, height, durationInFrames }),
    [slug, formatId, fps, width, height, durationInFrames],
  );
  // The tree is made anew only when the video or the view changes. From frame to frame it stays, and only what
  // asks for the frame is drawn again.
  const { isolated, content } = useMemo(
    () => composeView(manifest, view),
    // oxlint-disable-next-line react/exhaustive-deps -- the modules are read from the page's state
    [manifest, view, componentMap, loaded],
  );

  const picture = (
    // What components have kept of a survey is not to be seen in the frames.
    <PreviewErrorBoundary key={`${assetVersion} ${fontVersion} ${surveying}`} frame={frame} content={content}>
      <StoryboardProvider
        frame={clamp(frame, 0, durationInFrames - 1)}
        config={config}
        playing={!RENDER_MODE && playing && !buffering}
        muted={RENDER_MODE || muted}
      >
        <ClipEffects manifest={manifest} backgrounds={backgrounds}>
          <UnplayableContext value={drawUnplayable}>
            <SurveyContext value={surveying}>{content}</SurveyContext>
          </UnplayableContext>
        </ClipEffects>
      </StoryboardProvider>
    </PreviewErrorBoundary>
  );

  if (RENDER_MODE) {
    const style: CSSProperties = {
      width,
      height,
      background: isolated && transparentIsolation ? undefined : "#000",
      opacity: surveying ? 0 : undefined,
      // What a component fixes stands within the frame, as in the preview, whose frame is scaled.
      transform: "scale(1)",
      // The engine's own pointer rests in the corner, and what lies there would come out in its style for ":hover".
      pointerEvents: "none",
    };
    return (
      <div id="qx-frame" style={style}>
        {picture}
      </div>
    );
  }
  return (
    <ScaledFrame format={format} transparent={isolated}>
      {picture}
    </ScaledFrame>
  );
}

/** Pixels of the window around the picture. */
const MARGIN = 24;
/** Screen pixels of a square of the checkerboard, at any scale. */
const CHECKER = 10;

/** The frame in the middle of the window, as large as fits. What is transparent shows a checkerboard. */
function ScaledFrame({
  format: { width, height },
  transparent,
  children,
}: {
  format: VideoFormat;
  transparent: boolean;
  children: ReactNode;
}) {
  const fitting = useWindowValue(() =>
    Math.min((innerWidth - 2 * MARGIN) / width, (innerHeight - 2 * MARGIN) / height),
  );
  const scale = Number.isFinite(fitting) && fitting > 0 ? fitting : 1;
  const frame = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    frame.current!.style.transform = frameTransform(frame.current!, scale);
  });
  const style = {
    width,
    height,
    // Already there when the components first measure themselves.
    transform: `scale(${scale})`,
    ...(transparent ? { "--qx-checker": `${CHECKER / scale}px` } : { background: "#000" }),
  } as CSSProperties;
  return (
    <div className="qx-sheet" style={{ width: width * scale, height: height * scale }}>
      <div ref={frame} id="qx-frame" className={transparent ? "qx-transparent" : undefined} style={style}>
        {children}
      </div>
    </div>
  );
}

function useWindowValue<Value>(read: () => Value): Value {
  return useSyncExternalStore(onResize, read);
}

function onResize(listener: () => void): () => void {
  addEventListener("resize", listener);
  return () => removeEventListener("resize", listener);
}

interface BoundaryProps {
  frame: number;
  /** What is drawn inside; when it changes, it is tried again. */
  content: ReactNode;
  children: ReactNode;
}

interface BoundaryState {
  content: ReactNode;
  failure: { message: string } | null;
}

/** Catches what escaped every clip. */
class PreviewErrorBoundary extends Component<BoundaryProps, BoundaryState> {
  override state: BoundaryState = { content: this.props.content, failure: null };
  #retriedFrame: number | undefined;

  static getDerivedStateFromError = (thrown: unknown): Partial<BoundaryState> => ({
    failure: describeThrown(thrown),
  });

  static getDerivedStateFromProps = (
    { content }: BoundaryProps,
    state: BoundaryState,
  ): BoundaryState | null => (content === state.content ? null : { content, failure: null });

  override componentDidCatch(thrown: unknown): void {
    const { frame } = this.props;
    reportStageError({ kind: "render", ...describeThrown(thrown), frame });
    // A component that fails while it is taken away has gone with that, and the others can be drawn.
    if (frame === this.#retriedFrame) return;
    this.#retriedFrame = frame;
    this.setState({ failure: null });
  }

  override render(): ReactNode {
    const { failure } = this.state;
    if (!failure) return this.props.children;
    return <ErrorCard kind="Preview error" message={failure.message} fontSize={22} />;
  }
}
