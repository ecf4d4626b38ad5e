/*
 * Plays one finished section either as recorded or as the current clean-up settings make it sound.
 * A change of section or settings leads, after a short wait, to a render request whose answer
 * names both sounds and a version. The side picked in the comparison becomes the source of a
 * single audio element, which goes on from the same point when that source changes. Rendering and
 * playback keep separate state, so the last good sound stays playable while a newer one is made or
 * when a render fails.
 */
import { Repeat } from "lucide-react";
import { useEffect, useRef, useState, type SyntheticEvent } from "react";
import type { CleanupSettings } from "../../../src/shared/narration/cleanup.ts";
import type { CleanupPreview, NarrationStep } from "../../../src/shared/narration/session.ts";
import { api } from "../../api.ts";
import {
  classes,
  IconButton,
  monoClass,
  PlayButton,
  SegmentedField,
  Select,
  Spinner,
} from "../../shell/kit/index.ts";
import { Notice, percent, shareAt } from "../layout.tsx";
import { failureText, freshMediaUrl } from "../requests.ts";
import { formatClock, sectionName } from "../texts.ts";

/**
 * Each further change within this time restarts the wait, so a quick run of changes ends in one
 * render.
 */
const RENDER_DELAY_MS = 350;

const COMPARED = [
  { value: "original", label: "Original" },
  { value: "cleaned", label: "Cleaned" },
] as const;

interface PreviewProps {
  slug: string;
  steps: readonly NarrationStep[];
  settings: CleanupSettings;
}

/** Plays one saved section as the settings make it sound, or as it was recorded. */
export function PreviewTransport({ slug, steps, settings }: PreviewProps) {
  const offered = steps.filter(({ state, session }) => state === "done" && session);
  const [chosen, setChosen] = useState<string>();
  // Falls back to the first offered section when none was chosen or the chosen one is no longer
  // done. It is undefined only when no section is offered, and then nothing is rendered.
  const sectionId = (offered.find((step) => step.sectionId === chosen) ?? offered[0])?.sectionId;
  const { preview, error, rendering } = usePreview(slug, sectionId, settings);
  const [mode, setMode] = useState<"original" | "cleaned">("cleaned");
  const [loop, setLoop] = useState(true);
  // One answer holds both sides, so switching between them changes the source without a new
  // render.
  const { element, playing, position, length, toggle, seek } = useContinuousAudio(
    preview && freshMediaUrl(preview[mode], preview.version),
    loop,
  );
  return (
    <div className="space-y-2 px-4 py-3">
      <div className="flex items-center gap-2.5">
        {element}
        <PlayButton playing={playing} disabled={!preview} onClick={toggle} />
        <Select
          label="Section"
          placeholder="Choose a section"
          value={sectionId}
          options={offered.map((step) => ({ value: step.sectionId, label: sectionName(step) }))}
          disabled={offered.length === 0}
          onChange={setChosen}
        />
        <div
          onClick={(event) => length && seek(shareAt(event, event.currentTarget) * length)}
          className="flex-1 cursor-pointer py-3"
        >
          <div className="h-1 overflow-hidden rounded-full bg-press">
            <div className="h-full bg-accent" style={{ width: percent(length && position / length) }} />
          </div>
        </div>
        <span role="timer" className={classes("text-xs whitespace-nowrap", monoClass)}>
          {formatClock(position)} <span className="text-muted">/ {formatClock(length)}</span>
        </span>
        <IconButton
          label="Loop"
          tooltip={loop ? "Looping. Click to play once." : "Play once. Click to loop."}
          icon={<Repeat />}
          pressed={loop}
          onClick={() => setLoop(!loop)}
        />
        <SegmentedField label="Compare" size="md" value={mode} options={COMPARED} onChange={setMode} />
        <span className={classes("flex items-center gap-1.5 text-xs text-muted", !rendering && "invisible")}>
          {rendering ? <Spinner size={12} /> : <span className="w-3" />}
          Updating…
        </span>
      </div>
      {error && <Notice tone="error">{error}</Notice>}
      {offered.length === 0 && <p className="text-xs text-muted">Save a section to preview the clean-up.</p>}
    </div>
  );
}

interface Rendered {
  /** The last that worked. */
  preview?: CleanupPreview;
  error?: string;
  /** The newest request has been answered. */
  isSettled?: boolean;
}

/** Has the section rendered a moment after each change. Only the newest request's answer counts. */
function usePreview(slug: string, sectionId: string | undefined, settings: CleanupSettings) {
  const [rendered, setRendered] = useState<Rendered>({});
  useEffect(() => {
    if (!sectionId) return;
    // Belongs to this run of the effect. The cleanup clears it, so a late answer to an earlier
    // request changes nothing.
    let isNewest = true;
    // Passes in the last state so that a failure can keep the last working preview. A success
    // returns only the preview, which also removes an earlier error.
    const settle = (outcome: (last: Rendered) => Rendered) =>
      isNewest && setRendered((last) => ({ ...outcome(last), isSettled: true }));
    const timer = setTimeout(() => {
      api.narration.previewCleanup(slug, sectionId, settings).then(
        (preview) => settle(() => ({ preview })),
        (error: unknown) => settle((last) => ({ ...last, error: failureText(error) ?? last.error })),
      );
    }, RENDER_DELAY_MS);
    return () => {
      isNewest = false;
      clearTimeout(timer);
      // Drops isSettled but keeps the rest, so the hint shows from the moment of the change,
      // before the wait is over, and the old sound stays.
      setRendered(({ preview, error }) => ({ preview, error }));
    };
  }, [slug, sectionId, settings]);
  // Without a section no request goes out and nothing would settle, so that case must not count as
  // rendering.
  const rendering = sectionId !== undefined && !rendered.isSettled;
  return { preview: rendered.preview, error: rendered.error, rendering };
}

/** A player that goes on from the same point when its source changes. */
function useContinuousAudio(src: string | undefined, loop: boolean) {
  const audio = useRef<HTMLAudioElement>(null);
  /** Where to go on, until the new source has loaded; a further change meanwhile keeps it. */
  const resume = useRef<{ position: number; playing: boolean }>(undefined);
  const [status, setStatus] = useState({ playing: false, position: 0, length: 0 });
  useEffect(() => {
    // The ref is used unchecked here and in the controls, so the caller has to render the returned
    // element at all times, even without a source.
    const media = audio.current!;
    if (!src) return;
    // Has to be read before the source is assigned, since that pauses the element and sets its
    // time back to 0. If a change at 100 s is followed by another before loading ends, the element
    // says 0 but the saved 100 stays.
    resume.current ??= { position: media.currentTime, playing: !media.paused };
    media.src = src;
  }, [src]);

  const report = ({ currentTarget: media }: SyntheticEvent<HTMLAudioElement>) => {
    // During loading the element's own events tell of the reset time and would make the bar jump
    // to the start.
    if (resume.current) return;
    setStatus({ playing: !media.paused, position: media.currentTime, length: media.duration || 0 });
  };
  const onLoaded = (event: SyntheticEvent<HTMLAudioElement>) => {
    const media = event.currentTarget;
    const { position = 0, playing = false } = resume.current ?? {};
    // Cleared before the call of report below, which does nothing while a point is saved.
    resume.current = undefined;
    // The new sound can be shorter: a saved 100 s in a 90 s file becomes 90.
    media.currentTime = Math.min(position, media.duration || position);
    if (playing) media.play().catch(() => {});
    report(event);
  };
  // Gives up the saved point; otherwise report would stay silent and the controls would go on
  // changing a point that is not applied.
  const onError = () => {
    resume.current = undefined;
    setStatus({ playing: false, position: 0, length: 0 });
  };
  // While a source loads, a click only changes what happens after loading, and the status is set
  // by hand because report is silent. Otherwise the element's play and pause events update it.
  const toggle = () => {
    const playing = !status.playing;
    if (resume.current) {
      resume.current.playing = playing;
      setStatus({ ...status, playing });
    } else if (playing) audio.current!.play().catch(() => {});
    else audio.current!.pause();
  };
  // A point chosen during loading is applied, and limited to the new length, by onLoaded.
  const seek = (position: number) => {
    if (resume.current) resume.current.position = position;
    else audio.current!.currentTime = position;
  };
  const element = (
    <audio
      ref={audio}
      loop={loop}
      preload="auto"
      onLoadedMetadata={onLoaded}
      onError={onError}
      onPlay={report}
      onPause={report}
      onTimeUpdate={report}
    />
  );
  return { element, ...status, toggle, seek };
}
