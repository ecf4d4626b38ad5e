/*
 * Draws one section of the script with its speaker, times, text and actions. The row is memoised
 * and its actions come from one lasting object, so typing in another section doesn't draw it
 * again; the times follow the record by themselves for the same reason. The browser skips the
 * contents of rows out of view, and its signal for that also decides, through InSight, whether the
 * row's menus are mounted. Where the section's sound comes from settles whether its words can be
 * edited.
 */
import { AudioLines, BetweenHorizontalStart, Ellipsis, Mic, Play, Trash2 } from "lucide-react";
import { memo, useEffect, useLayoutEffect, useRef, useState, useSyncExternalStore } from "react";
import { formatSeconds } from "../../../../src/shared/base/times.ts";
import type { NarrationStep } from "../../../../src/shared/narration/session.ts";
import {
  isOutdated,
  whyNotNarrated,
  type Script,
  type ScriptSection,
  type Speaker,
} from "../../../../src/shared/workspace/script.ts";
import { Button, classes, IconButton, keepUndo, MenuItem, MenuSeparator } from "../../../shell/kit/index.ts";
import type { SyncedRecord } from "../../../shell/workspace/index.ts";
import { scriptTimeline } from "../model/timings.ts";
import { SpeakerOrb } from "../orb/voice-orb.tsx";
import { HintedItem } from "../voices/hinted-item.tsx";
import { RecordingChip } from "./recording-chip.tsx";
import { InSight, RowMenu } from "./row-menu.tsx";
import type { SectionActions } from "./section-actions.ts";
import { SpeakerControl } from "./speaker-control.tsx";

interface SectionRowProps {
  section: ScriptSection;
  speakers: Speaker[];
  /** Only a section of a manual speaker has one. */
  step: NarrationStep | undefined;
  selected: boolean;
  /**
   * Shows the menu button as busy and disables both ways to generate, so a second run can't be
   * started from the row.
   */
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
  const row = useRef<HTMLLIElement>(null);
  // Starts as false and turns true when the browser reports that the row isn't skipped, so a long
  // script is mounted without its menus.
  const [isInSight, setInSight] = useState(false);
  // A layout effect puts the listener in place before the row is painted, so that the first report
  // isn't missed. It is never removed, as it goes away with the element.
  useLayoutEffect(() => {
    row.current!.addEventListener("contentvisibilityautostatechange", (event) =>
      setInSight(!(event as ContentVisibilityAutoStateChangeEvent).skipped),
    );
  }, []);
  const { id, text, recording, take } = section;
  const box = useRef<HTMLTextAreaElement>(null);
  // Bound again when the row's section changes, as the text box and the record are tied together
  // by the section's id.
  useLayoutEffect(() => keepUndo(box.current!, actions.record, id), [actions, id]);
  // The state has no setter, so it keeps the answer from the first render. Selected and empty is
  // how add leaves a new section; emptying the text later doesn't move the keyboard.
  const [wasJustAdded] = useState(selected && text === "");
  useEffect(() => {
    // The menu that added it holds the keyboard until this click is over.
    if (wasJustAdded) queueMicrotask(() => box.current?.focus());
  }, [wasJustAdded]);
  // Undefined if no listed speaker has the section's id. The orb is then drawn from the id alone.
  const speaker = speakers.find((candidate) => candidate.id === section.speakerId);
  // The reason why no narration can be generated, if there is one. It hides the button in the row,
  // while the menu's item stays, disabled, and shows the reason as its hint.
  const hindrance = whyNotNarrated({ speakers }, section);
  // One value with three uses: it makes the text read-only, explains that as the tooltip, and
  // takes "Generate narration" out of the menu. A recording goes before a take, and with neither
  // the words can be edited.
  const lock = recording
    ? "These words come from your recording. Change the speaker to edit them."
    : take && "These are the words you recorded. Re-record the section to change them.";
  // The selected row keeps its menus even when scrolled away. Focus anywhere in a row selects it,
  // so the button that holds the keyboard isn't swapped for another while in use.
  return (
    <InSight value={isInSight || selected}>
      <li
        ref={row}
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
            <Times id={id} record={actions.record} />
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
            {section.audio && isOutdated(section, { speakers }) && !hindrance && (
              <Button
                size="sm"
                variant="ghost"
                icon={<AudioLines />}
                disabled={narrating}
                onClick={() => actions.narrate(id)}
              >
                Generate narration
              </Button>
            )}
            {step && <RecordingChip step={step} onOpen={() => actions.openNarration(id)} />}
          </div>
          <textarea
            ref={box}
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
        <RowMenu
          align="end"
          trigger={
            <IconButton
              label="Section actions"
              icon={<Ellipsis />}
              busy={narrating}
              className={classes(
                "-mt-1",
                !narrating &&
                  "opacity-unhovered group-hover/row:opacity-100 focus-visible:opacity-100 aria-expanded:opacity-100",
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
            <HintedItem
              icon={<AudioLines />}
              disabled={narrating || !!hindrance}
              hint={hindrance}
              onSelect={() => actions.narrate(id)}
            >
              Generate narration
            </HintedItem>
          )}
          <MenuItem icon={<BetweenHorizontalStart />} onSelect={() => actions.add(id)}>
            Insert section below
          </MenuItem>
          <MenuSeparator />
          <MenuItem danger icon={<Trash2 />} onSelect={() => actions.remove(section, step)}>
            Delete section
          </MenuItem>
        </RowMenu>
      </li>
    </InSight>
  );
});

/** A typed word moves every later section. This follows the record by itself, so their rows aren't drawn again. */
function Times({ id, record }: { id: string; record: SyncedRecord<Script> }) {
  // The snapshot is a string, which is compared by value, so this draws again only when the
  // visible text changes. An object built here would be new at each call and keep React rendering.
  const times = useSyncExternalStore(record.subscribe, () => {
    // A section without a timing reads as 0 to 0. An estimated one from 12 to 15.6 ends in
    // "(~4s)", because the length is rounded after subtracting, not each end before.
    const { start = 0, end = 0, estimated } = scriptTimeline(record.state.value!).timings.get(id) ?? {};
    return `${formatSeconds(start)} – ${formatSeconds(end)} (${estimated ? "~" : ""}${Math.round(end - start)}s)`;
  });
  return <span className="font-mono text-2xs whitespace-nowrap text-muted">{times}</span>;
}
