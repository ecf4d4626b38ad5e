import { ArrowRight } from "lucide-react";
import { useEffect, useState, type ReactNode } from "react";
import { plural } from "../../../src/shared/base/plural.ts";
import type { NarrationEntry, NarrationStep } from "../../../src/shared/narration/session.ts";
import type { TakeTranscript } from "../../../src/shared/narration/take-edits.ts";
import { Button } from "../../shell/kit/index.ts";
import { useStore } from "../../store.ts";
import { Notice, Screen, scrollToMiddle, SectionHeading, StatePill, useScrolledPast } from "../layout.tsx";
import type { Narration } from "../narration.ts";
import { PinnedPlayerBar, TakePlayerCard } from "../player/player-card.tsx";
import { TakePlayer } from "../player/take-player.ts";
import { useTakePeaks } from "../player/waveform.tsx";
import { freshMediaUrl } from "../requests.ts";
import { formatClock, SCRIPT_CHANGED } from "../texts.ts";
import { editedDuration } from "../words/marks.ts";
import { TranscriptEditor } from "../words/transcript-editor.tsx";
import { SuggestionsBar } from "./suggestions-bar.tsx";
import { TakeReview } from "./take-review.ts";

interface TranscriptReviewProps {
  narration: Narration;
  step: NarrationStep;
  entry: NarrationEntry;
  transcript: TakeTranscript;
  committing: boolean;
  rerecord: ReactNode;
}

/** Lives for one take. */
export function TranscriptReview({
  narration,
  step,
  entry,
  transcript,
  committing,
  rerecord,
}: TranscriptReviewProps) {
  const [review] = useState(() => new TakeReview(narration, entry, transcript));
  const [player] = useState(() => new TakePlayer(narration.context.clock, () => review.state.segments));
  useEffect(() => () => review.close(), [review]);
  const { edits, segments, pauses, trim, edges, saving } = useStore(review);
  const { words, fillers, duration } = review.take;
  const peaks = useTakePeaks(freshMediaUrl(entry.take.audio, entry.take.id));
  const [suggests, setSuggests] = useState(true);
  const [card, setCard] = useState<HTMLElement | null>(null);
  const isPast = useScrolledPast(card);

  const isDirty = review.isDirty(step);
  const isBusy = saving || committing;
  const save = async () => {
    if (!isDirty || (await review.commit())) narration.goOnFrom(step.sectionId);
  };
  const onward = step.index === step.total - 1 ? "Review all sections" : "Next section";
  const status = isDirty ? "Transcript ready" : step.mastered ? "Saved and levelled" : "Saved";
  const wave = { player, peaks, segments, duration, pauses };
  return (
    <Screen pinned={<PinnedPlayerBar {...wave} visible={isPast} onExpand={() => scrollToMiddle(card)} />}>
      <SectionHeading
        step={step}
        meta={`${plural(words.length - edits.removed.length, "word")} · ${formatClock(editedDuration(segments))}`}
        badge={<StatePill tone="success" label={status} />}
        actions={
          <>
            {rerecord}
            <Button variant="solid" busy={isBusy} disabled={isBusy} onClick={save}>
              {isBusy ? "Saving…" : isDirty ? "Save and continue" : onward}
              {!isBusy && <ArrowRight />}
            </Button>
          </>
        }
      />
      {entry.scriptChanged && <Notice>{SCRIPT_CHANGED}</Notice>}
      <TakePlayerCard
        {...wave}
        ref={setCard}
        take={entry.take}
        edits={edits}
        trim={trim}
        onTrim={(side, time) => review.change(side === "start" ? { trimStart: time } : { trimEnd: time })}
      />
      <SuggestionsBar review={review} shown={suggests} onShow={setSuggests} />
      <TranscriptEditor
        words={words}
        fillers={suggests ? fillers : []}
        pauses={pauses}
        edits={edits}
        segments={segments}
        edges={edges}
        editing={review}
        player={player}
      />
      <p className="text-xs text-muted">
        Click any word to cut it, or click it again to bring it back. Edits are saved as you go and nothing is
        lost until you re-record.
      </p>
    </Screen>
  );
}
