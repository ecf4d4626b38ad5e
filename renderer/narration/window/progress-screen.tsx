import { ArrowRight, Ellipsis, Pause, Play, Video } from "lucide-react";
import { useState } from "react";
import { hashString } from "../../../src/shared/base/hash.ts";
import { plural } from "../../../src/shared/base/plural.ts";
import type {
  NarrationSession,
  NarrationSnapshot,
  NarrationStep,
} from "../../../src/shared/narration/session.ts";
import {
  Button,
  classes,
  ConfirmDialog,
  IconButton,
  Menu,
  MenuItem,
  monoClass,
  useAudioPlayer,
  useAudioState,
  type Confirmation,
} from "../../shell/kit/index.ts";
import { cardClass, percent, Screen, titleClass } from "../layout.tsx";
import { countDone, hasTake, recordedSeconds, type Narration } from "../narration.ts";
import { freshMediaUrl } from "../requests.ts";
import { deleteTakeConfirmation, formatClock, sectionName, stateLabel } from "../texts.ts";
import { ProgressRing, StepBadge } from "./step-marks.tsx";

export function ProgressScreen({
  narration,
  snapshot,
}: {
  narration: Narration;
  snapshot: NarrationSnapshot;
}) {
  const { steps, session } = snapshot;
  const [confirmation, setConfirmation] = useState<Confirmation>();
  const done = countDone(steps);
  const recorded = recordedSeconds(steps);
  const estimate = steps.reduce((sum, step) => sum + (step.durationSeconds ?? step.estimateSeconds), 0);
  const rerecord = (step: NarrationStep) => {
    const run = () => narration.rerecord(step);
    if (hasTake(step)) setConfirmation(deleteTakeConfirmation(run));
    else void run();
  };
  return (
    <Screen>
      <h2 className={titleClass}>Recording progress</h2>
      <div className={classes(cardClass, "flex items-center gap-7 p-5")}>
        <ProgressRing done={done} total={steps.length} size={112} />
        <div className="flex-1">
          <p className="font-display text-xl font-semibold">
            ~{formatClock(recorded)} <span className="text-md text-muted">/ ~{formatClock(estimate)}</span>
          </p>
          <p className="text-sm text-muted">recorded</p>
          <div className="mt-3 h-1.5 overflow-hidden rounded-full bg-press">
            <div
              className="h-full rounded-full bg-success"
              style={{ width: percent(estimate && Math.min(1, recorded / estimate)) }}
            />
          </div>
        </div>
      </div>
      <ol className={classes(cardClass, "divide-y divide-line overflow-hidden")}>
        {steps.map((step) => (
          <StepRow
            key={step.sectionId}
            step={step}
            source={playableSource(step, session)}
            onOpen={() => narration.go(step.index)}
            onRerecord={() => rerecord(step)}
          />
        ))}
      </ol>
      <p className="text-sm text-muted">
        <strong className="font-medium text-ink">Tip:</strong> record in the same room, at the same distance
        from the mic, so every section sounds alike. Finishing evens out the volume across sections.
      </p>
      <div className="flex flex-col items-end gap-2">
        <Button
          variant="solid"
          size="lg"
          disabled={done < steps.length}
          onClick={() => narration.show({ kind: "finish" })}
        >
          Finish narration
          <ArrowRight />
        </Button>
        {done < steps.length && (
          <p className="text-xs text-muted">
            {plural(steps.length - done, "section")} still to record or save.
          </p>
        )}
      </div>
      <ConfirmDialog confirmation={confirmation} onClose={() => setConfirmation(undefined)} />
    </Screen>
  );
}

/**
 * A commit and a finish both rewrite the section's audio. The finish's time alone doesn't tell: the next edit of any
 * section clears it.
 */
function playableSource(
  step: NarrationStep,
  { finishedAt, masteredWith }: NarrationSession,
): string | undefined {
  const { audio, session: entry, mastered, durationSeconds } = step;
  const path = audio ?? entry?.take.audio;
  const content = [
    entry?.committedHash ?? entry?.take.id,
    durationSeconds,
    mastered,
    masteredWith,
    finishedAt,
  ];
  return path && freshMediaUrl(path, hashString(JSON.stringify(content)));
}

interface StepRowProps {
  step: NarrationStep;
  source: string | undefined;
  onOpen: () => void;
  onRerecord: () => void;
}

function StepRow({ step, source, onOpen, onRerecord }: StepRowProps) {
  const player = useAudioPlayer();
  const playing = useAudioState(({ item, playing }) => playing && item?.id === step.sectionId);
  const toggle = () => {
    player.stop();
    if (source && !playing) player.play({ id: step.sectionId, src: source }).catch(() => {});
  };
  return (
    <li
      className={classes(
        "relative flex items-center gap-1 pr-3 hover:bg-hover",
        step.state === "needs-review" && "bg-warning-soft",
      )}
    >
      <button
        type="button"
        onClick={onOpen}
        className="flex min-w-0 flex-1 items-center gap-3 px-4 py-2.5 text-left -outline-offset-2 after:absolute after:inset-0"
      >
        <StepBadge step={step} />
        <span className="min-w-0 flex-1">
          <span className="flex items-center gap-2 text-sm">
            <span className="shrink-0 font-medium">{sectionName(step)}</span>
            <span className="truncate text-muted">{step.speakerName}</span>
            {step.video && (
              <Video size={14} role="img" aria-label="With camera" className="shrink-0 text-muted" />
            )}
          </span>
          <span className="block h-4.5 truncate text-sm text-muted">{step.text}</span>
        </span>
        <span className="w-24 text-sm text-muted">{stateLabel(step)}</span>
        <span className={classes("w-11 text-right text-xs", monoClass)}>
          {step.durationSeconds ? formatClock(step.durationSeconds) : "–"}
        </span>
      </button>
      <IconButton
        label="Play"
        tooltip=""
        icon={playing ? <Pause /> : <Play />}
        pressed={playing}
        disabled={!source}
        onClick={toggle}
        className="relative"
      />
      <Menu
        align="end"
        trigger={<IconButton label="Section actions" icon={<Ellipsis />} className="relative" />}
      >
        <MenuItem onSelect={onOpen}>Open</MenuItem>
        <MenuItem danger disabled={step.state === "not-recorded" && !hasTake(step)} onSelect={onRerecord}>
          Delete and re-record
        </MenuItem>
      </Menu>
    </li>
  );
}
