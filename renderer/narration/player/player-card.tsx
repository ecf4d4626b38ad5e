/*
 * Draws the player for a take in two forms: a full card, and a slim bar that can stand in for it
 * once it has scrolled away. The card alone mounts the audio or video element and hands it to the
 * player through `attach`; the bar only controls that same player. Clicks and pause marks are laid
 * out along the whole recording's duration, while the clock converts to the edited take's time
 * when there are segments. Each part that follows playback subscribes to the player by itself.
 */
import { Maximize2 } from "lucide-react";
import { useRef, type MouseEvent, type Ref } from "react";
import type { NarrationTake } from "../../../src/shared/narration/session.ts";
import { mapTime, type TakeEdits, type TrimBounds } from "../../../src/shared/narration/take-edits.ts";
import { classes, IconButton, monoClass, PlayButton, Tooltip, useWidth } from "../../shell/kit/index.ts";
import { useSelected } from "../../store.ts";
import { cardClass, percent, PinnedBar, shareAt } from "../layout.tsx";
import { freshMediaUrl } from "../requests.ts";
import { formatClock } from "../texts.ts";
import { editedDuration, type PauseMark } from "../words/marks.ts";
import { tenths } from "../words/rows.ts";
import { TrimHandle } from "./trim-handle.tsx";
import { placeOf, Playhead, WaveBars, type WaveformProps } from "./waveform.tsx";

/** The share of the width that lies at least between two pauses' labels. */
const LABEL_SPACING = 0.045;
/** Pixels that a label needs. Beside a camera's picture the waveform is so narrow that this is more. */
const LABEL_WIDTH = 28;

interface TakePlayerCardProps extends WaveformProps {
  ref?: Ref<HTMLElement>;
  take: NarrationTake;
  pauses?: readonly PauseMark[];
  /**
   * A length set here for a pause, looked up by `afterIndex`, replaces the recorded length on its
   * label.
   */
  edits?: TakeEdits;
  /**
   * Without bounds no trim handles are drawn.
   */
  trim?: TrimBounds | null;
  onTrim?: (side: "start" | "end", time?: number) => void;
}

/** Holds the element that plays. */
export function TakePlayerCard({
  ref,
  take,
  pauses = [],
  edits,
  trim,
  onTrim,
  ...wave
}: TakePlayerCardProps) {
  const { attach, toggle } = wave.player;
  const src = freshMediaUrl(take.video ?? take.audio, take.id);
  const area = useRef<HTMLDivElement>(null);
  // The fixed share wins on a waveform wider than about 622 pixels. At 400 pixels a label needs 28
  // / 400 = 0.07, so fewer pauses are labelled. A width of 0 gives Infinity, which leaves only the
  // first label.
  const spacing = Math.max(LABEL_SPACING, LABEL_WIDTH / useWidth(area));
  return (
    <section
      ref={ref}
      aria-label="Player"
      className={classes(cardClass, "flex items-center gap-4 px-4 py-3")}
    >
      {take.video ? (
        <video
          ref={attach}
          src={src}
          playsInline
          onClick={toggle}
          className="h-26 w-46 shrink-0 rounded-md bg-sunken object-cover"
        />
      ) : (
        <audio ref={attach} src={src} preload="auto" />
      )}
      <TakePlayButton {...wave} size="lg" />
      <div
        ref={area}
        onClick={seekOnClick(wave)}
        className="group/wave relative h-23 min-w-0 flex-1 cursor-pointer"
      >
        {pauseLabels(pauses, wave.duration, spacing).map(({ pause, place, labelled }) => (
          <div
            key={pause.afterIndex}
            className="absolute top-5.5 h-17.5 w-px bg-line-strong"
            style={{ left: percent(place) }}
          >
            {labelled && (
              <span className="absolute bottom-full -translate-x-1/2 pb-0.5 text-2xs text-muted tabular-nums">
                {tenths(edits?.pauses[pause.afterIndex] ?? pause.seconds)}
              </span>
            )}
          </div>
        ))}
        <div className="absolute inset-x-0 top-6 bottom-0">
          <WaveBars {...wave} />
          <Playhead {...wave} />
          {trim &&
            (["start", "end"] as const).map((side) => (
              <TrimHandle
                key={side}
                side={side}
                trim={trim}
                duration={wave.duration}
                onChange={(time) => onTrim?.(side, time)}
              />
            ))}
        </div>
      </div>
      <PlayerClock {...wave} />
    </section>
  );
}

interface PinnedPlayerBarProps extends WaveformProps {
  visible: boolean;
  pauses: readonly PauseMark[];
  onExpand: () => void;
}

/**
 * Stays mounted while hidden, since `PinnedBar` only makes it inert and transparent. Its pause
 * lines carry no labels, so it takes no edits.
 */
export const PinnedPlayerBar = ({ visible, pauses, onExpand, ...wave }: PinnedPlayerBarProps) => (
  <PinnedBar label="Pinned player" visible={visible}>
    <TakePlayButton {...wave} />
    <PlayerClock {...wave} />
    <Tooltip content="Click to jump here" side="bottom">
      <div onClick={seekOnClick(wave)} className="relative h-11 min-w-0 flex-1 cursor-pointer py-1">
        <WaveBars {...wave} />
        {pauses.map((pause) => (
          <div
            key={pause.afterIndex}
            className="absolute inset-y-0 w-px bg-line-strong"
            style={{ left: percent(middleOf(pause, wave.duration)) }}
          />
        ))}
        <Playhead {...wave} />
      </div>
    </Tooltip>
    <IconButton size="sm" label="Show full player" icon={<Maximize2 />} onClick={onExpand} />
  </PinnedBar>
);

/**
 * A pause from 4 s to 5 s is marked at 4.5 s.
 */
const middleOf = ({ start, end }: PauseMark, duration: number) => placeOf((start + end) / 2, duration);

/**
 * Goes from left to right and labels a pause only if it is far enough from the last labelled one,
 * not from its direct neighbour. With a spacing of 0.045, places 0.10, 0.13 and 0.15 give labels
 * to the first and third. The pauses must be in order of time, or the distance turns negative and
 * labels go missing. An unlabelled pause still keeps its line.
 */
function pauseLabels(pauses: readonly PauseMark[], duration: number, spacing: number) {
  // Makes the first pause pass the test wherever it lies.
  let lastLabel = -Infinity;
  return pauses.map((pause) => {
    const place = middleOf(pause, duration);
    const labelled = place - lastLabel >= spacing;
    if (labelled) lastLabel = place;
    return { pause, place, labelled };
  });
}

/**
 * Measures against `currentTarget`, the whole waveform, because the click may land on a bar or
 * line inside it. A click 150 pixels into 600 is a share of 0.25, which seeks to 10 s in a take of
 * 40 s.
 */
const seekOnClick =
  ({ player, duration }: WaveformProps) =>
  (event: MouseEvent) =>
    player.seek(shareAt(event, event.currentTarget) * duration);

function TakePlayButton({ player, size }: WaveformProps & { size?: "lg" }) {
  // Selects `playing` alone, so the passing time doesn't render the button again.
  return (
    <PlayButton size={size} playing={useSelected(player, ({ playing }) => playing)} onClick={player.toggle} />
  );
}

/** In the time of the edited take. */
function PlayerClock({ player, segments, duration }: WaveformProps) {
  // Selects the finished text rather than the time, so the clock renders again only when its text
  // changes. The total below uses the same segments, which keeps both numbers on one scale.
  const time = useSelected(player, ({ time }) => formatClock(segments ? mapTime(time, segments) : time));
  return (
    <span role="timer" className={classes("shrink-0 text-sm whitespace-nowrap", monoClass)}>
      {time}{" "}
      <span className="text-muted">/ {formatClock(segments ? editedDuration(segments) : duration)}</span>
    </span>
  );
}
