import { useEffect, useRef, useState } from "react";
import { loadable } from "../../../../src/shared/addresses.ts";
import type { BackgroundPreview } from "../../../../src/shared/media/background-jobs.ts";
import { classes, formatClock, PreviewPlayer } from "../../../shell/kit/index.ts";
import { CornerBadge, layerClass, leftOf, SplitHandle, type CompareView } from "./compare-views.tsx";
import { play, useMediaTime, usePlayerToggles } from "./media-time.ts";

/** How far a playing clip may be from the lead, and a paused one. Seconds. */
const PLAYING_DRIFT = 0.04;
const PAUSED_DRIFT = 0.001;
/**
 * Up to this drift a playing clip gets back in step by its speed. A seek can take longer than `PLAYING_DRIFT`, and
 * would then leave it behind again, for ever. Seconds.
 */
const CATCH_UP_DRIFT = 0.5;

/** A motion preview: the result leads and sounds, and the clip as filmed and the matte keep in step over it. */
export function ClipViewport({ clip, view }: { clip: BackgroundPreview; view: CompareView }) {
  const lead = useRef<HTMLVideoElement>(null);
  const original = useRef<HTMLVideoElement>(null);
  const matte = useRef<HTMLVideoElement>(null);
  const { state, handlers } = useMediaTime(lead);
  const toggles = usePlayerToggles();
  const [line, setLine] = useState(0.5);

  useEffect(() => {
    let frame = requestAnimationFrame(function step() {
      for (const { current } of [original, matte]) if (current && lead.current) follow(current, lead.current);
      frame = requestAnimationFrame(step);
    });
    return () => cancelAnimationFrame(frame);
  }, []);

  const follower = (src: string, isShown: boolean) => ({
    src: loadable(src),
    muted: true,
    preload: "auto",
    playsInline: true,
    className: classes(layerClass, !isShown && "opacity-0"),
  });
  const range = `${formatClock(clip.startSeconds)}–${formatClock(clip.startSeconds + clip.seconds)}`;
  return (
    <PreviewPlayer
      {...toggles}
      className="flex-1"
      state={state}
      note="Motion preview"
      onTogglePlay={() => (lead.current!.paused ? play(lead.current!) : lead.current!.pause())}
      onSeek={(seconds) => (lead.current!.currentTime = seconds)}
      viewport={
        <>
          <video
            {...handlers}
            ref={lead}
            src={loadable(clip.video)}
            loop={toggles.loop}
            muted={toggles.muted}
            autoPlay
            playsInline
            className={layerClass}
          />
          <video
            {...follower(clip.original, view === "original" || view === "split")}
            ref={original}
            style={view === "split" ? leftOf(line) : undefined}
          />
          <video {...follower(clip.matte, view === "matte")} ref={matte} />
          {view === "split" && <SplitHandle position={line} onChange={setLine} />}
        </>
      }
      overlay={<CornerBadge>Processed exactly as export · {range}</CornerBadge>}
    />
  );
}

/** One step of keeping a clip with the lead. */
function follow(clip: HTMLVideoElement, lead: HTMLVideoElement): void {
  if (!clip.readyState || clip.seeking) return;
  const target = Math.min(lead.currentTime, clip.duration);
  const behind = target - clip.currentTime;
  const drift = Math.abs(behind);
  const seeksFrom = lead.paused ? PAUSED_DRIFT : clip.paused ? PLAYING_DRIFT : CATCH_UP_DRIFT;
  if (drift > seeksFrom) clip.currentTime = target;
  else if (drift > PLAYING_DRIFT) clip.playbackRate = behind > 0 ? 1.5 : 0.5;
  else if (drift < PLAYING_DRIFT / 2) clip.playbackRate = 1;

  if (lead.paused) clip.pause();
  // A clip that has ended just before the lead would start again by itself.
  else if (clip.paused && !clip.ended) play(clip);
}
