/*
 * Shows the finished voice-training file with its length, a play button and a way to find it on
 * disk. Playback goes through the kit's audio player, whose state sets the look of the button.
 * Advice on the recording appears only when the session holds measurements, which trainingChecks
 * turns into passes and texts.
 */
import { Check, CircleAlert, FolderOpen } from "lucide-react";
import { useEffect } from "react";
import type { NarrationSnapshot, TrainingQuality } from "../../../src/shared/narration/session.ts";
import { api } from "../../api.ts";
import {
  Button,
  classes,
  PlayButton,
  reportUnplayable,
  useAudioPlayer,
  useAudioState,
} from "../../shell/kit/index.ts";
import { cardClass } from "../layout.tsx";
import { recordedSeconds } from "../narration.ts";
import { freshMediaUrl, showFailure } from "../requests.ts";
import { formatClock } from "../texts.ts";
import { trainingChecks } from "./status.ts";

export function TrainingCard({
  file,
  snapshot: { steps, session },
}: {
  file: string;
  snapshot: NarrationSnapshot;
}) {
  const { finishedAt, combinedQuality } = session;
  const player = useAudioPlayer();
  const playing = useAudioState(({ playing }) => playing);
  // The card disappears when a setting changes or a new run starts; without this the sound could
  // outlast its button.
  useEffect(() => () => player.stop(), [player]);
  // The time of the finish goes into the address, so a file made again under the same path is
  // fetched anew.
  const toggle = () =>
    player.toggle({ id: file, src: freshMediaUrl(file, finishedAt) }).catch(reportUnplayable);
  // Uses the measured length when there is one, otherwise the figure from the recorded steps,
  // which is why it is marked with "~".
  return (
    <div className={classes(cardClass, "flex items-start gap-3 p-4")}>
      <PlayButton size="lg" label="Play combined file" playing={playing} onClick={toggle} />
      <div className="min-w-0 flex-1">
        <h3 className="font-semibold">Voice-training file</h3>
        <p className="truncate text-xs text-muted select-text">
          {`${file} · ~${formatClock(combinedQuality?.durationSeconds ?? recordedSeconds(steps))}`}
        </p>
        {combinedQuality && <TrainingChecks quality={combinedQuality} />}
      </div>
      <Button
        icon={<FolderOpen />}
        onClick={() => void api.workspace.revealInFinder(file).catch(showFailure)}
      >
        Show file
      </Button>
    </div>
  );
}

const TrainingChecks = ({ quality }: { quality: TrainingQuality }) => (
  <ul className="mt-2.5 space-y-1 text-sm">
    {trainingChecks(quality).map(({ passes, text }) => (
      <li key={text} className="flex items-center gap-2 [&_svg]:size-3.5 [&_svg]:shrink-0">
        {passes ? <Check className="text-success-ink" /> : <CircleAlert className="text-warning-ink" />}
        {text}
      </li>
    ))}
  </ul>
);
