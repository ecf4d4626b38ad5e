/*
 * Draws two dialogs for a track, one to edit its name and description, the other to confirm that
 * it goes with its clips. Both stay mounted: a track opens them, undefined closes them. Neither
 * changes the track itself: the answer goes out through a callback with the track's id, followed
 * by onClose, which the caller has to answer by clearing the track. While they close, both go on
 * showing their last texts.
 */
import { Info, Layers } from "lucide-react";
import { memo, useId, useRef, useState, type SubmitEvent } from "react";
import { plural } from "../../../../src/shared/base/plural.ts";
import type { Track } from "../../../../src/shared/schema/browser.ts";
import { Button, classes, Dialog, FormField, Input, TextArea } from "../../../shell/kit/index.ts";
import { trackTitle } from "./rows.ts";

/** Characters that the fields take. */
const TITLE_MAX = 50;
/**
 * The counter turns to the danger colour at nine tenths of the limit: from 180 characters here,
 * from 45 for a title. A longer text that comes from the track is still shown whole, as maxLength
 * only holds back typing.
 */
const DESCRIPTION_MAX = 200;

interface TrackDialogProps {
  /** The dialog is open while there is one. */
  track: Track | undefined;
  onClose: () => void;
}

/** What a dialog was last given: it still says so while it fades away. */
function useLast<Value>(value: Value | undefined): Value | undefined {
  const [last, setLast] = useState(value);
  // Setting state while drawing makes React draw again at once. The comparison with last ends that
  // after one round, and undefined never overwrites what is kept.
  if (value !== undefined && value !== last) setLast(value);
  return value ?? last;
}

export interface TrackDetailsDialogProps extends TrackDialogProps {
  /** Gets both texts as they were typed. */
  onSave: (trackId: string, fields: { title: string; description: string }) => void;
}

export const TrackDetailsDialog = memo(function TrackDetailsDialog({
  track,
  onClose,
  onSave,
}: TrackDetailsDialogProps) {
  const [title, setTitle] = useState("");
  const [description, setDescription] = useState("");
  // The fields say what the track says, whoever changes it: an undo or the assistant, too.
  const [filledFrom, setFilledFrom] = useState<string | null>(null);
  // Compared as text, not as an object: a track replaced by one with the same id, title and
  // description, say because a clip moved, leaves the typing alone. Closing gives null, so opening
  // the same track again fills the fields anew and drops what wasn't saved.
  const source = track ? JSON.stringify([track.id, track.title, track.description]) : null;
  if (source !== filledFrom) {
    // Without this each drawing would find the same difference and start another.
    setFilledFrom(source);
    if (track) {
      setTitle(trackTitle(track));
      setDescription(track.description ?? "");
    }
  }
  // Ties the Save button to the form: it stands in the footer, outside the form element, and
  // submits it only through this id.
  const formId = useId();
  const nameInput = useRef<HTMLInputElement>(null);
  // Spaces alone don't count as a name, though the input's own required check would accept them.
  // Only this check trims: onSave gets the text with its spaces.
  const canSave = title.trim() !== "";
  const save = (event: SubmitEvent) => {
    event.preventDefault();
    // Without a track, as during the fade, there is no id to save under.
    if (!track || !canSave) return;
    onSave(track.id, { title, description });
    onClose();
  };
  return (
    <Dialog
      open={track !== undefined}
      onClose={onClose}
      focus={nameInput}
      title={
        <span className="flex items-center gap-2.5">
          <span className="grid size-8 place-items-center rounded-md bg-accent-soft text-accent-ink">
            <Layers size={18} />
          </span>
          Edit track details
        </span>
      }
      description="The name is shown on your timeline. The description helps the assistant understand what belongs here."
      footer={
        <>
          <Button onClick={onClose}>Cancel</Button>
          <Button type="submit" form={formId} variant="solid" disabled={!canSave}>
            Save
          </Button>
        </>
      }
    >
      <form id={formId} onSubmit={save} className="flex flex-col gap-4 pb-1">
        <FormField label={<>Track name *</>} hint="Shown beside the track on the timeline.">
          <div className="relative">
            <Input
              ref={nameInput}
              required
              maxLength={TITLE_MAX}
              value={title}
              onChange={(event) => setTitle(event.target.value)}
              onFocus={(event) => event.target.select()}
              className="pr-16"
            />
            <Counter value={title.length} max={TITLE_MAX} className="top-2.5" />
          </div>
        </FormField>
        <FormField
          label={
            <>
              Description <span className="font-normal text-muted">(optional)</span>
            </>
          }
        >
          <div className="relative flex">
            <TextArea
              rows={3}
              maxLength={DESCRIPTION_MAX}
              placeholder="What lives on this track?"
              value={description}
              onChange={(event) => setDescription(event.target.value)}
              className="pb-6"
            />
            <Counter value={description.length} max={DESCRIPTION_MAX} className="bottom-1.5" />
          </div>
        </FormField>
        <div className="flex gap-2.5 rounded-md bg-panel p-3 text-xs text-pretty text-muted">
          <Info className="mt-px size-4 shrink-0 text-accent-ink" />
          <div>
            <p className="font-medium text-ink">Why add a description?</p>
            <p className="mt-0.5">
              The assistant reads it to decide what to place on this track, and to match tone or style.
            </p>
            <p className="mt-1 italic">
              “Main narration for the intro”, “Background music, upbeat”, or “B-roll of the product demo”.
            </p>
          </div>
        </div>
      </form>
    </Dialog>
  );
});

/** How full a field is, in its corner. */
const Counter = ({ value, max, className }: { value: number; max: number; className: string }) => (
  <span
    className={classes(
      "pointer-events-none absolute right-2.5 text-2xs tabular-nums",
      value >= 0.9 * max ? "text-danger-ink" : "text-muted",
      className,
    )}
  >
    {value}/{max}
  </span>
);

export interface DeleteTrackDialogProps extends TrackDialogProps {
  onConfirm: (trackId: string) => void;
}

export const DeleteTrackDialog = memo(function DeleteTrackDialog({
  track,
  onClose,
  onConfirm,
}: DeleteTrackDialogProps) {
  // Holds the name and the number of clips once open is false; otherwise the title would vanish
  // and the count drop to 0 during the fade.
  const shown = useLast(track);
  const count = shown?.clips.length ?? 0;
  const confirm = () => {
    // Goes by track, not by shown: a second click during the fade finds no track and deletes
    // nothing.
    if (track) onConfirm(track.id);
    onClose();
  };
  return (
    <Dialog
      open={track !== undefined}
      onClose={onClose}
      width={420}
      title={shown && `Delete “${trackTitle(shown)}”?`}
      description={`This removes the track and its ${plural(count, "clip")} from the timeline. You can undo it afterwards.`}
      footer={
        <>
          <Button onClick={onClose}>Keep track</Button>
          <Button variant="danger" onClick={confirm}>
            Delete track
          </Button>
        </>
      }
    />
  );
});
