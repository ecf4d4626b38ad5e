import { ArrowRight, RotateCcw } from "lucide-react";
import { useEffect, useState, type ReactNode } from "react";
import type { NarrationEntry, NarrationStep } from "../../../src/shared/narration/session.ts";
import type { TakeTranscript } from "../../../src/shared/narration/take-edits.ts";
import { ipcErrorMessage } from "../../api.ts";
import {
  Button,
  Centered,
  classes,
  ConfirmDialog,
  Spinner,
  type Confirmation,
} from "../../shell/kit/index.ts";
import { useStore } from "../../store.ts";
import { cardClass, Notice, Screen, SectionHeading, StatePill } from "../layout.tsx";
import { hasTake, progressKey, type Narration } from "../narration.ts";
import { TakePlayerCard } from "../player/player-card.tsx";
import { TakePlayer } from "../player/take-player.ts";
import { useTakePeaks } from "../player/waveform.tsx";
import { freshMediaUrl } from "../requests.ts";
import { deleteTakeConfirmation, formatClock, SCRIPT_CHANGED } from "../texts.ts";
import { TranscriptReview } from "./transcript-review.tsx";

/** A section that has sound: audio from elsewhere, a take to keep, or a transcribed take to edit. */
export function ReviewScreen({ narration, step }: { narration: Narration; step: NarrationStep }) {
  const { sectionId, session: entry } = step;
  const { progress } = useStore(narration);
  const [confirmation, setConfirmation] = useState<Confirmation>();
  const isRunning = (job: "transcribe" | "commit") =>
    progress[progressKey({ job, sectionId })]?.state === "running";
  const transcribing = entry?.status === "transcribing" || isRunning("transcribe");
  const run = () => narration.rerecord(step);
  const rerecord = (
    <Button
      icon={<RotateCcw />}
      disabled={transcribing}
      onClick={() => (hasTake(step) ? setConfirmation(deleteTakeConfirmation(run)) : void run())}
    >
      Re-record
    </Button>
  );
  const view = { narration, step, rerecord };
  return (
    <>
      {!entry ? (
        <HasAudio {...view} />
      ) : entry.take.transcript ? (
        <Transcribed key={entry.take.transcript} {...view} entry={entry} committing={isRunning("commit")} />
      ) : (
        <KeepTake key={entry.take.id} {...view} entry={entry} transcribing={transcribing} />
      )}
      <ConfirmDialog confirmation={confirmation} onClose={() => setConfirmation(undefined)} />
    </>
  );
}

interface ViewProps {
  narration: Narration;
  step: NarrationStep;
  rerecord: ReactNode;
}

const HasAudio = ({ step, rerecord }: ViewProps) => (
  <Screen>
    <SectionHeading step={step} badge={<StatePill tone="success" label="Has audio" />} actions={rerecord} />
    <div className={classes(cardClass, "space-y-3 p-4")}>
      {step.audio && (
        <audio
          controls
          controlsList="nodownload" // The app's windows have no downloads.
          src={freshMediaUrl(step.audio, step.durationSeconds?.toString())}
          className="w-full"
        />
      )}
      <p className="text-sm text-muted">
        This section already has audio. Re-record it to replace it with a new take.
      </p>
    </div>
  </Screen>
);

function KeepTake({
  narration,
  step,
  rerecord,
  entry,
  transcribing,
}: ViewProps & { entry: NarrationEntry; transcribing: boolean }) {
  const { slug, bridge, clock, onError } = narration.context;
  const { take } = entry;
  const [player] = useState(() => new TakePlayer(clock));
  const peaks = useTakePeaks(freshMediaUrl(take.audio, take.id));
  const keep = () => bridge.keepTake(slug, step.sectionId).catch(onError).then(narration.refresh);
  return (
    <Screen>
      <SectionHeading
        step={step}
        meta={formatClock(take.durationSeconds)}
        badge={
          transcribing ? (
            <StatePill tone="info" label="Transcribing…" spinning />
          ) : (
            <StatePill tone="muted" label="Recorded" />
          )
        }
        actions={
          <>
            {rerecord}
            <Button variant="solid" busy={transcribing} disabled={transcribing} onClick={keep}>
              {transcribing ? "Transcribing…" : "Keep this recording"}
              {!transcribing && <ArrowRight />}
            </Button>
          </>
        }
      />
      {entry.scriptChanged && <Notice>{SCRIPT_CHANGED}</Notice>}
      {entry.error && <Notice tone="error">{entry.error}</Notice>}
      <TakePlayerCard
        take={take}
        player={player}
        peaks={peaks}
        segments={undefined}
        duration={take.durationSeconds}
      />
      <div className="rounded-lg border border-line bg-panel p-4">
        <h3 className="font-semibold">Happy with this take?</h3>
        <p className="text-sm text-muted">
          Keep it and Ostrel transcribes it with ElevenLabs, so you can trim ums, ahs and long pauses before
          it's saved.
        </p>
      </div>
    </Screen>
  );
}

const NO_TRANSCRIPT = "The transcript of this recording is missing. Record the section again.";

function Transcribed(props: ViewProps & { entry: NarrationEntry; committing: boolean }) {
  const { narration, step, rerecord } = props;
  const [{ transcript, error }, setLoaded] = useState<{ transcript?: TakeTranscript; error?: string }>({});
  useEffect(() => {
    const { slug, bridge } = narration.context;
    bridge.transcript(slug, step.sectionId).then(
      (transcript) => setLoaded(transcript ? { transcript } : { error: NO_TRANSCRIPT }),
      (error: unknown) => setLoaded({ error: ipcErrorMessage(error) }),
    );
  }, [narration, step.sectionId]);

  if (transcript) return <TranscriptReview {...props} transcript={transcript} />;
  if (error === undefined) {
    return (
      <Centered>
        <Spinner size={20} />
        Loading transcript…
      </Centered>
    );
  }
  return (
    <Screen>
      <SectionHeading step={step} actions={rerecord} />
      <Notice tone="error">{error}</Notice>
    </Screen>
  );
}
