/*
 * Draws the column of lane heads and turns what is done on them into calls to the handlers in its
 * props. TrackLabels holds the ids of the tracks whose dialogs are open and works out from the
 * clips what each head needs; the heads get plain values and shared handlers, so that memo can
 * skip unchanged ones. Renaming stays within a head: the menu or a double click shows a field,
 * whose text goes to editTrack. An empty track is deleted at once, one with clips only after a
 * dialog.
 */
import {
  ChevronRight,
  Eye,
  EyeOff,
  Film,
  Layers,
  Lock,
  LockOpen,
  Music,
  NotebookPen,
  Pencil,
  Trash2,
  type LucideIcon,
} from "lucide-react";
import {
  createElement,
  memo,
  useCallback,
  useEffect,
  useRef,
  useState,
  type KeyboardEvent,
  type ReactNode,
} from "react";
import type { Track } from "../../../../src/shared/schema/browser.ts";
import type { NodePreview } from "../../../../src/shared/studio-protocol.ts";
import {
  classes,
  ContextMenu,
  fieldClass,
  MenuItem,
  MenuSeparator,
  Tooltip,
} from "../../../shell/kit/index.ts";
import type { TimelineProps } from "../../inputs.ts";
import type { TrackRow } from "./rows.ts";
import { DeleteTrackDialog, TrackDetailsDialog } from "./track-dialogs.tsx";

/** What a lane holds, going by the previews that have arrived: sounds only, pictures, or nobody knows yet. */
function laneIcon({
  clipIds,
  previews,
}: {
  clipIds: readonly string[];
  previews: ReadonlyMap<string, NodePreview>;
}): LucideIcon {
  const known = clipIds.map((id) => previews.get(id)).filter((preview) => preview !== undefined);
  // Has to come first: every holds for an empty list, so a lane without previews would pass for
  // sound.
  if (known.length === 0) return Layers;
  // One clip with a picture, or with neither picture nor sound, is enough for Film. With two
  // clips, one sound-only and one whose preview hasn't arrived, the lane shows Music, and changes
  // to Film if the other turns out to have a picture.
  return known.every(({ visual, audio }) => visual === "none" && audio.length > 0) ? Music : Film;
}

export interface LaneIconProps {
  track: Track;
  previews: ReadonlyMap<string, NodePreview>;
  className: string;
}

/**
 * The icon is picked while drawing, so createElement takes it as a value; JSX would need a
 * capitalised name for it.
 */
export const LaneIcon = ({ track, previews, className }: LaneIconProps) =>
  createElement(laneIcon({ clipIds: track.clips.map(({ id }) => id), previews }), { className });

export interface TrackLabelsProps extends Pick<
  TimelineProps,
  | "previews"
  | "editable"
  | "collapsed"
  | "onToggleTrackCollapsed"
  | "onToggleLocked"
  | "onToggleHidden"
  | "editTrack"
  | "deleteTrack"
> {
  rows: readonly TrackRow[];
}

/** The heads of the lanes, where tracks are named, locked, hidden and deleted. */
export function TrackLabels({ rows, previews, editTrack, deleteTrack, ...props }: TrackLabelsProps) {
  // Ids, not tracks: the track is looked up at each drawing, so the dialogs show its current
  // texts, and close when it has gone from the rows.
  const [detailsId, setDetailsId] = useState<string | null>(null);
  const [deletedId, setDeletedId] = useState<string | null>(null);
  // Kept the same from one drawing to the next, as a new function each time would make the
  // memoised dialogs draw again.
  const closeDetails = useCallback(() => setDetailsId(null), []);
  const closeDelete = useCallback(() => setDeletedId(null), []);
  // Tells whether one track holds all the clips there are. With three tracks of 2, 0 and 0 clips
  // the first gets "clips" and can't be deleted, while the other two get null. A lone track gets
  // "track", with clips or without.
  const filled = rows.filter(({ track }) => track.clips.length > 0);
  const trackOf = (id: string | null) => rows.find(({ track }) => track.id === id)?.track;
  return (
    <div className="sticky left-0 z-10 border-r border-line bg-panel">
      {rows.map(({ track, title, stateKey, height, isMinimised, isLocked, isHidden, isSetAside }) => (
        <TrackLabel
          key={track.id}
          id={track.id}
          title={title}
          description={track.description}
          icon={laneIcon({ clipIds: track.clips.map(({ id }) => id), previews })}
          stateKey={stateKey}
          height={height}
          isMinimised={isMinimised}
          isLocked={isLocked}
          isHidden={isHidden}
          isSetAside={isSetAside}
          last={
            rows.length === 1 ? "track" : filled.length === 1 && filled[0]!.track === track ? "clips" : null
          }
          compact={props.collapsed}
          editable={props.editable}
          onToggleLocked={props.onToggleLocked}
          onToggleHidden={props.onToggleHidden}
          toggleMinimised={props.onToggleTrackCollapsed}
          editTrack={editTrack}
          editDetails={setDetailsId}
          remove={track.clips.length === 0 ? deleteTrack : setDeletedId}
        />
      ))}
      <TrackDetailsDialog track={trackOf(detailsId)} onClose={closeDetails} onSave={editTrack} />
      <DeleteTrackDialog track={trackOf(deletedId)} onClose={closeDelete} onConfirm={deleteTrack} />
    </div>
  );
}

interface TrackLabelProps
  extends
    Omit<TrackRow, "track">,
    Pick<TimelineProps, "editable" | "onToggleLocked" | "onToggleHidden" | "editTrack"> {
  id: string;
  description: string | undefined;
  icon: LucideIcon;
  /** What the level would be left without. */
  last: "track" | "clips" | null;
  /** Every lane is minimised: this one has no say. */
  compact: boolean;
  toggleMinimised: (trackId: string) => void;
  editDetails: (trackId: string) => void;
  remove: (trackId: string) => void;
}

/** It knows nothing of the track's clips, so that it isn't drawn anew while they are dragged. */
const TrackLabel = memo(function TrackLabel(props: TrackLabelProps) {
  const { id, title, icon: Icon, stateKey, isMinimised, isLocked, isHidden, editable, compact, last } = props;
  // Locking and hiding go by the stateKey, which also takes in the scene path; minimising, editing
  // and deleting go by the track's id. Both are strings, so the compiler won't notice if they are
  // mixed up.
  const toggleLocked = () => props.onToggleLocked(stateKey);
  const toggleHidden = () => props.onToggleHidden(stateKey);
  const [isRenaming, setRenaming] = useState(false);
  // An open menu lets nothing else have the keyboard, so the field waits until it has closed.
  const renamesNext = useRef(false);
  // Choosing Rename only sets the flag; the field appears when the menu reports that it has
  // closed. Each report clears the flag, opening included, so a choice counts once. It is a ref
  // because nothing drawn depends on it.
  const onMenu = (isOpen: boolean) => {
    if (!isOpen && renamesNext.current) setRenaming(true);
    renamesNext.current = false;
  };
  // Locking and hiding stay possible when editable is false. Deleting needs an editable, unlocked
  // track, and last to be null.
  const menu = (
    <>
      <MenuItem icon={<Pencil />} disabled={!editable} onSelect={() => (renamesNext.current = true)}>
        Rename
      </MenuItem>
      <MenuItem icon={<NotebookPen />} disabled={!editable} onSelect={() => props.editDetails(id)}>
        Edit details…
      </MenuItem>
      <MenuSeparator />
      <MenuItem icon={isLocked ? <LockOpen /> : <Lock />} onSelect={toggleLocked}>
        {isLocked ? "Unlock track" : "Lock track"}
      </MenuItem>
      <MenuItem icon={isHidden ? <Eye /> : <EyeOff />} onSelect={toggleHidden}>
        {isHidden ? "Show track" : "Hide track"}
      </MenuItem>
      <MenuSeparator />
      <MenuItem
        icon={<Trash2 />}
        danger
        disabled={!editable || isLocked || last !== null}
        onSelect={() => props.remove(id)}
      >
        {last ? `Delete (last ${last})` : "Delete track"}
      </MenuItem>
    </>
  );
  return (
    <ContextMenu menu={menu} onOpenChange={onMenu}>
      <div>
        <Tooltip content={props.description} side="right" held={isRenaming}>
          <div
            style={{ height: props.height }}
            className={classes(
              "group/track flex items-center border-b border-line pr-1.5 pl-0.5",
              props.isSetAside && "opacity-40 grayscale",
            )}
          >
            <MinimiseToggle
              title={title}
              minimised={isMinimised}
              compact={compact}
              onClick={() => props.toggleMinimised(id)}
            />
            {isRenaming ? (
              <RenameField
                title={title}
                onDone={(typed) => {
                  setRenaming(false);
                  // Escape gives null and so no name, spaces alone give an empty one, and neither
                  // makes an edit. " Intro " becomes "Intro".
                  const name = typed?.trim();
                  // The comparison keeps an untouched field from making an edit. For a track
                  // without a title it also keeps the id, shown in its place, from being saved as
                  // one.
                  if (name && name !== title) props.editTrack(id, { title: name });
                }}
              />
            ) : (
              <div
                onDoubleClick={() => editable && setRenaming(true)}
                className="flex h-full min-w-0 flex-1 items-center gap-1.5"
              >
                <Icon
                  className={classes(
                    "shrink-0 text-muted",
                    isMinimised ? "size-3" : "size-3.5",
                    isHidden && "opacity-50",
                  )}
                />
                <span
                  className={classes(
                    "truncate font-medium",
                    isMinimised ? "text-2xs" : "text-xs",
                    isHidden && "text-faint line-through",
                  )}
                >
                  {title}
                </span>
              </div>
            )}
            <TrackToggle
              active={isLocked}
              label={`${isLocked ? "Unlock" : "Lock"} ${title}`}
              title={isLocked ? "Unlock track" : "Lock track"}
              onClick={toggleLocked}
            >
              {isLocked ? <Lock /> : <LockOpen />}
            </TrackToggle>
            <TrackToggle
              active={isHidden}
              label={`${isHidden ? "Show" : "Hide"} ${title}`}
              title={isHidden ? "Show track" : "Hide track"}
              onClick={toggleHidden}
            >
              {isHidden ? <EyeOff /> : <Eye />}
            </TrackToggle>
          </div>
        </Tooltip>
      </div>
    </ContextMenu>
  );
});

interface MinimiseToggleProps {
  title: string;
  minimised: boolean;
  compact: boolean;
  onClick: () => void;
}

/**
 * With compact the button is disabled and unseen but keeps its place, so the names don't shift
 * sideways. Otherwise the arrow points right on a minimised lane and down on an open one, where
 * hovering over the head or focusing the button brings it out fully.
 */
function MinimiseToggle({ title, minimised, compact, onClick }: MinimiseToggleProps) {
  return (
    <Tooltip content={compact ? undefined : minimised ? "Expand track" : "Minimise track"}>
      <button
        type="button"
        disabled={compact}
        aria-label={`${minimised ? "Expand" : "Minimise"} ${title}`}
        aria-expanded={!minimised}
        onClick={onClick}
        className={classes(
          "grid size-5 shrink-0 place-items-center rounded-xs text-faint transition-opacity hover:text-ink focus-visible:opacity-100",
          compact ? "invisible" : !minimised && "opacity-unhovered group-hover/track:opacity-100",
        )}
      >
        <ChevronRight className={classes("size-3.5", !minimised && "rotate-90")} />
      </button>
    </Tooltip>
  );
}

/** Called with the text when the field is left, or nothing when Escape was pressed. */
function RenameField({ title, onDone }: { title: string; onDone: (typed: string | null) => void }) {
  // Takes the title only when the field appears: a change from elsewhere doesn't overwrite the
  // typing.
  const [text, setText] = useState(title);
  const input = useRef<HTMLInputElement>(null);
  // Runs once, when the field is in the page. Run at each drawing, it would select the text after
  // every keystroke, and the next one would replace it.
  useEffect(() => {
    input.current!.focus();
    input.current!.select();
  }, []);
  const onKeyDown = (event: KeyboardEvent<HTMLInputElement>) => {
    // While an input method is composing, as for Japanese, Enter and Escape belong to it: taking a
    // suggestion mustn't end the renaming.
    if (event.nativeEvent.isComposing) return;
    // Leaves the handing over to onBlur, so that Enter and a click elsewhere take the same way
    // out.
    if (event.key === "Enter") event.currentTarget.blur();
    if (event.key === "Escape") onDone(null);
  };
  return (
    <input
      ref={input}
      aria-label={`Rename ${title}`}
      value={text}
      spellCheck={false}
      onChange={(event) => setText(event.target.value)}
      onKeyDown={onKeyDown}
      onBlur={() => onDone(text)}
      className={classes(fieldClass, "mr-1 min-w-0 flex-1")}
    />
  );
}

interface TrackToggleProps {
  active: boolean;
  /**
   * What screen readers say, with the track's name in it, as in "Lock Intro"; the tooltip shows
   * the title instead, which does without the name.
   */
  label: string;
  title: string;
  onClick: () => void;
  /** Its icon. */
  children: ReactNode;
}

const TrackToggle = ({ active, label, title, onClick, children }: TrackToggleProps) => (
  <Tooltip content={title}>
    <button
      type="button"
      aria-label={label}
      aria-pressed={active}
      onClick={onClick}
      className={classes(
        "grid size-5 shrink-0 place-items-center rounded-xs transition-colors hover:bg-hover hover:text-ink [&_svg]:size-3.25",
        active ? "text-accent-ink" : "text-faint",
      )}
    >
      {children}
    </button>
  </Tooltip>
);
