import { AudioLines, BetweenHorizontalStart, Ellipsis, Mic, Play, Trash2 } from "lucide-react";
import { createContext, memo, use } from "react";
import { formatSeconds } from "../../../../src/shared/base/times.ts";
import type { NarrationStep } from "../../../../src/shared/narration/session.ts";
import { speakerMode, type ScriptSection, type Speaker } from "../../../../src/shared/workspace/script.ts";
import { Button, classes, IconButton, Menu, MenuItem, MenuSeparator } from "../../../shell/kit/index.ts";
import type { SectionTiming } from "../model/timings.ts";
import { SpeakerOrb } from "../orb/voice-orb.tsx";
import { RecordingChip } from "./recording-chip.tsx";
import type { SectionActions } from "./section-actions.ts";
import { SpeakerControl } from "./speaker-control.tsx";

/** A typed word moves every later section. Through this only their times are drawn again, not their rows. */
export const Timings = createContext<ReadonlyMap<string, SectionTiming>>(new Map());

interface SectionRowProps {
  section: ScriptSection;
  speakers: Speaker[];
  /** Only a section of a manual speaker has one. */
  step: NarrationStep | undefined;
  selected: boolean;
  narrating: boolean;
  /** The transport shows its words. */
  playing: boolean;
  actions: SectionActions;
}

export const SectionRow = memo(function SectionRow({
  section,
  speakers,
  step,
  selected,
  narrating,
  playing,
  actions,
}: SectionRowProps) {
  const { id, text, recording, take } = section;
  const speaker = speakers.find((candidate) => candidate.id === section.speakerId);
  const canNarrate =
    !narrating && text.trim() !== "" && speakerMode(speaker) === "voice" && !!speaker?.voiceId;
  const lock = recording
    ? "These words come from your recording. Change the speaker to edit them."
    : take && "These are the words you recorded. Re-record the section to change them.";
  return (
    <li
      aria-current={selected || undefined}
      onClick={() => actions.select(id)}
      onFocus={() => actions.select(id)}
      className={classes(
        "group/row relative flex gap-3.5 rounded-lg py-3.5 pr-2 pl-4 [contain-intrinsic-size:auto_96px] [content-visibility:auto]",
        selected &&
          "bg-panel before:absolute before:inset-y-3.5 before:left-0 before:w-0.75 before:rounded-full before:bg-accent",
      )}
    >
      <SpeakerOrb speaker={speaker ?? { id: section.speakerId }} className="mt-0.5" />
      <div className="min-w-0 flex-1">
        <div className="-ml-2 flex flex-wrap items-center gap-x-2 gap-y-1">
          <SpeakerControl section={section} speaker={speaker} speakers={speakers} actions={actions} />
          <Times id={id} />
          {(recording || section.audio) && (
            <Button
              size="sm"
              variant="ghost"
              icon={playing ? <AudioLines /> : <Play />}
              onClick={() => actions.play(section)}
              className={playing ? "text-accent-ink!" : undefined}
            >
              {playing ? "Playing" : "Play"}
            </Button>
          )}
          {step && <RecordingChip step={step} onOpen={() => actions.openNarration(id)} />}
        </div>
        <textarea
          aria-label="Section text"
          placeholder="Write what this speaker says…"
          spellCheck
          value={text}
          readOnly={!!lock}
          title={lock}
          onChange={(event) => actions.setText(id, event.target.value)}
          className="mt-1 block field-sizing-content w-full resize-none text-md leading-relaxed outline-none placeholder:text-faint read-only:text-muted"
        />
      </div>
      <Menu
        align="end"
        trigger={
          <IconButton
            label="Section actions"
            icon={<Ellipsis />}
            busy={narrating}
            className={classes(
              "-mt-1",
              !narrating &&
                "opacity-0 group-hover/row:opacity-100 focus-visible:opacity-100 aria-expanded:opacity-100",
            )}
          />
        }
      >
        {step && (
          <MenuItem icon={<Mic />} onSelect={() => actions.openNarration(id)}>
            {take ? "Edit or re-record" : "Record this section"}
          </MenuItem>
        )}
        {!lock && (
          <MenuItem icon={<AudioLines />} disabled={!canNarrate} onSelect={() => actions.narrate(id)}>
            Generate narration
          </MenuItem>
        )}
        <MenuItem icon={<BetweenHorizontalStart />} onSelect={() => actions.add(id)}>
          Insert section below
        </MenuItem>
        <MenuSeparator />
        <MenuItem danger icon={<Trash2 />} onSelect={() => actions.remove(section, step)}>
          Delete section
        </MenuItem>
      </Menu>
    </li>
  );
});

function Times({ id }: { id: string }) {
  const { start, end, estimated } = use(Timings).get(id)!;
  return (
    <span className="font-mono text-2xs whitespace-nowrap text-muted">
      {`${formatSeconds(start)} – ${formatSeconds(end)} (${estimated ? "~" : ""}${Math.round(end - start)}s)`}
    </span>
  );
}
