import { memo, useEffect, useRef, useState } from "react";
import type { FootageReport } from "../../../../src/shared/media/background-jobs.ts";
import { useFileSource } from "../../../file-source.ts";
import {
  Banner,
  classes,
  formatClock,
  PreviewPlayer,
  Spinner,
  UnplayableFootage,
} from "../../../shell/kit/index.ts";
import type { StillState } from "../status/bindings.ts";
import { CornerBadge, layerClass, type CompareView } from "./compare-views.tsx";
import { play, showFrame, snapToFrame, useMediaTime, usePlayerToggles } from "./media-time.ts";
import { StillView } from "./still-view.tsx";

interface FrameViewportProps extends StillState {
  src: string;
  info: FootageReport | undefined;
  /** Seconds of the footage. */
  time: number;
  onTime: (seconds: number) => void;
  view: CompareView;
  /** The source of the processed footage, once there is any. */
  composite: string | null;
  note: string | undefined;
}

/**
 * The footage, with the draft's still over it while it is paused. A paused video follows the editor's time, and sets
 * that only at the moment it pauses, so the two can't chase each other.
 */
export const FrameViewport = memo(function FrameViewport({
  src,
  info,
  time,
  onTime,
  view,
  composite,
  note,
  still,
  busy,
  error,
}: FrameViewportProps) {
  const video = useRef<HTMLVideoElement>(null);
  const { state, handlers } = useMediaTime(video);
  const { playing } = state;
  const toggles = usePlayerToggles();
  const asFilmed = useFileSource(src);
  const source = composite && view !== "original" ? composite : asFilmed;
  const [undecodable, setUndecodable] = useState<string | null>(null);
  const hasPicture = undecodable !== source;
  const showsStill = still && !playing && (view !== "original" || !hasPicture);
  const [aspect, setAspect] = useState<number>();

  const frameStart = snapToFrame(time, info);
  useEffect(() => {
    if (!playing && video.current?.readyState) showFrame(video.current, frameStart);
  }, [playing, frameStart]);

  // Every source starts paused at 0; this one takes over where the last one was.
  const takeOver = (element: HTMLVideoElement) => {
    if (element.videoWidth === 0) setUndecodable(source);
    else setAspect(element.videoWidth / element.videoHeight);
    showFrame(element, playing && element.paused ? state.time : frameStart);
    if (playing) play(element);
  };
  const togglePlay = () => {
    const element = video.current!;
    if (!element.paused) return element.pause();
    // It stands on the last frame, not at the end, and would only play that.
    if (state.duration > 0 && frameStart >= snapToFrame(state.duration, info)) element.currentTime = 0;
    play(element);
  };
  const seek = (seconds: number) => {
    if (playing) video.current!.currentTime = seconds;
    else onTime(snapToFrame(seconds, info));
  };

  return (
    <PreviewPlayer
      {...toggles}
      className="flex-1"
      state={{
        playing,
        time: playing ? state.time : time,
        duration: state.duration || (info?.duration ?? 0),
      }}
      fps={info?.fps}
      note={note ?? formatClock(time)}
      onTogglePlay={togglePlay}
      onSeek={seek}
      viewport={
        <>
          <video
            {...handlers}
            ref={video}
            src={source}
            loop={toggles.loop}
            muted={toggles.muted}
            preload="auto"
            playsInline
            onLoadedMetadata={({ currentTarget }) => takeOver(currentTarget)}
            onPause={({ currentTarget }) => {
              handlers.onPause();
              if (currentTarget.readyState) onTime(snapToFrame(currentTarget.currentTime, info));
            }}
            onError={() => {
              handlers.onError();
              setUndecodable(source);
            }}
            // A video and a canvas round their edges differently, so a row of the footage could show beside the still.
            className={hasPicture ? classes(layerClass, showsStill && "scale-99") : "hidden"}
          />
          {showsStill ? (
            <StillView still={still} view={view} aspect={aspect} />
          ) : (
            !hasPicture && <UnplayableFootage />
          )}
        </>
      }
      overlay={
        <>
          {busy && !playing && (
            <CornerBadge>
              <Spinner size={12} />
              Updating
            </CornerBadge>
          )}
          {playing && (busy || still) && !composite && (
            <CornerBadge>Playing the original. Pause to see the background, or preview motion.</CornerBadge>
          )}
          {error && (
            <div className="absolute inset-x-3 bottom-3 rounded-md bg-raised shadow-menu">
              <Banner tone="danger">{error}</Banner>
            </div>
          )}
        </>
      }
    />
  );
});
