/*
 * Lets the person choose the clean-up and an optional voice-training file, runs the finish job and
 * shows its result. Edits live in a Finish store, the job's progress in the narration store and
 * the outcome in the snapshot; finishStatus turns the three into the steps, the progress bar and
 * the main button. A start saves the settings, runs the job and refreshes the snapshot, and the
 * inputs stay locked until that is over. The later parts of the screen appear only once the
 * snapshot confirms the finish.
 */
import { Circle, CircleCheck, FileHeadphone } from "lucide-react";
import { useEffect, useRef, useState } from "react";
import type { NarrationSnapshot } from "../../../src/shared/narration/session.ts";
import { api } from "../../api.ts";
import { Banner, Button, classes, Progress, Spinner, ToggleField } from "../../shell/kit/index.ts";
import { useSelected, useStore } from "../../store.ts";
import { CleanupPanel } from "../cleanup/cleanup-panel.tsx";
import { cardClass, Notice, Screen, titleClass } from "../layout.tsx";
import type { Narration } from "../narration.ts";
import { Finish } from "./finish.ts";
import { finishStatus, type FinishProgress, type StepStatus } from "./status.ts";
import { TrainingCard } from "./training-card.tsx";

export function FinishScreen({ narration, snapshot }: { narration: Narration; snapshot: NarrationSnapshot }) {
  const { slug, session } = snapshot;
  // Kept in state so that one store lasts as long as the screen is mounted. Edits survive new
  // snapshots, and session options that arrive later don't replace them.
  const [finish] = useState(() => new Finish(narration, session.options));
  // What open returns serves as the cleanup of the effect, so settings that still wait are sent
  // when the screen goes away.
  useEffect(() => finish.open(), [finish]);
  const { choice, presets, started = false, failure } = useStore(finish);
  const progress = useSelected(narration, ({ progress }) => progress.finish as FinishProgress | undefined);
  // Takes the settings on the screen and not the stored ones, so turning a dial after a finish at
  // once replaces Done with Apply new settings.
  const { running, ready, finished, fraction, action, steps } = finishStatus(
    snapshot,
    choice.cleanup,
    progress,
  );
  const combine = Boolean(session.options.combine);
  const start = () => void finish.start(combine);
  // Started covers the time between the click and the first progress, and the refresh after the
  // job. Running covers a job that was already under way when the screen opened, of which a new
  // store knows nothing.
  const isLocked = running || started;

  // The progress, a failure and the result appear above the buttons, and would push them out of view.
  const buttons = useRef<HTMLDivElement>(null);
  // Without a start from this screen nothing scrolls, so opening it leaves the view alone. The
  // store sets a failure and waits for the refresh before it clears started, so those changes
  // still bring the buttons into view. With "nearest", buttons already in sight don't move.
  useEffect(() => {
    if (started) buttons.current!.scrollIntoView({ block: "nearest" });
  }, [started, running, finished, failure]);

  // One button throughout, so that it keeps the keyboard.
  const main = running
    ? ({
        children: "Cancel",
        variant: "outline",
        // A failed cancel is passed over: the job is still running, so the button remains Cancel
        // and can be pressed again.
        onClick: () => void api.narration.cancelFinish(slug).catch(() => {}),
      } as const)
    : finished
      ? { children: "Done", onClick: () => void api.app.closeWindow() }
      : { children: action, disabled: !ready || started, onClick: start };

  // The option can still be switched on after a finish, as it doesn't make the result out of date.
  // While the session has no combined file, a second button then starts the job again to make it.
  return (
    <Screen>
      <div>
        <h2 className={titleClass}>Finish narration</h2>
        <p className="text-sm text-muted">
          We'll clean up background noise and level every section to the same volume, so your recordings sound
          consistent from start to finish.
        </p>
      </div>
      <CleanupPanel
        slug={slug}
        steps={snapshot.steps}
        choice={choice}
        presets={presets}
        disabled={isLocked}
        onChange={finish.changeCleanup}
        onPresets={finish.setPresets}
      />
      <label className={classes(cardClass, "flex items-center gap-3 px-4 py-3")}>
        <FileHeadphone size={20} strokeWidth={1.5} className="shrink-0 text-muted" />
        <span className="flex-1">
          <span className="block font-medium">{TRAINING_TITLE}</span>
          <span className="block text-xs text-muted">
            Every section in order, as lossless 48 kHz, 24-bit WAV. Made from your raw recordings with no EQ
            or compression, whatever the preset, so it's ready to train a voice of your own.
          </span>
        </span>
        <ToggleField
          label={TRAINING_TITLE}
          showState={false}
          checked={combine}
          disabled={isLocked}
          onChange={(combine) => narration.setOptions({ combine })}
        />
      </label>
      <ol aria-label="Steps" className="space-y-2 px-4">
        {steps.map((step) => (
          <StepRow key={step.label} {...step} />
        ))}
      </ol>
      {(running || finished) && (
        <div className="px-4">
          <Progress label="Finishing" value={fraction} />
          <p className="mt-1.5 flex justify-between text-xs text-muted tabular-nums">
            <span>{running ? "Processing… this usually takes under a minute." : "Done"}</span>
            <span>{Math.round(fraction * 100)}%</span>
          </p>
        </div>
      )}
      {failure && <Notice tone="error">{failure}</Notice>}
      {finished && combine && session.combined && (
        <TrainingCard file={session.combined} snapshot={snapshot} />
      )}
      {finished && (
        <Banner tone="success" icon={<CircleCheck />}>
          <p className="font-medium">Your narration is ready</p>
          <p className="text-muted">
            Every section is cleaned up and levelled. Its words and timings are on the Script tab, ready for
            the edit.
          </p>
        </Banner>
      )}
      <div
        ref={buttons}
        className={classes(
          "flex scroll-mb-6 flex-wrap items-center justify-end gap-2",
          // In a small window the way on would be out of sight. Later it mustn't cover the progress and the result.
          !isLocked && !finished && !failure && "sticky bottom-0 -mx-1 -my-3 bg-canvas px-1 py-3",
        )}
      >
        {finished && combine && !session.combined && (
          <Button disabled={started} onClick={start}>
            Make voice-training file
          </Button>
        )}
        <Button variant="solid" size="lg" {...main} />
        {!ready && (
          <p className="w-full text-right text-xs text-muted">Record and save every section first.</p>
        )}
      </div>
    </Screen>
  );
}

/**
 * Both the visible title and the label of the toggle, so that the two stay the same.
 */
const TRAINING_TITLE = "Also make a voice-training file (for ElevenLabs)";

/**
 * The done icon has a spoken name because the text of a row is the same in every state.
 */
const STEP_ICONS = {
  done: <CircleCheck size={16} role="img" aria-label="Done" className="text-success-ink" />,
  running: <Spinner />,
  waiting: <Circle size={16} className="text-line-strong" />,
};

/**
 * The counter is there only for a running step whose total is known.
 */
const StepRow = ({ label, state, counter }: StepStatus) => (
  <li className={classes("flex items-center gap-2.5 text-sm", state === "waiting" && "text-muted")}>
    {STEP_ICONS[state]}
    <span className="flex-1">{label}</span>
    {counter && <span className="text-xs text-muted tabular-nums">{counter}</span>}
  </li>
);
