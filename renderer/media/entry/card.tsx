import { memo, useRef, type KeyboardEvent, type RefObject } from "react";
import { referenceDragProps } from "../../assistant/index.ts";
import { classes } from "../../shell/kit/index.ts";
import { entryName, joinFacts, KIND_LABELS } from "../model/entry.ts";
import { EntryMenu, PrimaryAction, SceneControl, SelectCheck, type EntryProps } from "./controls.tsx";
import { useEntryFacts } from "./facts.ts";
import { BackgroundBadge, EntryWarning, StatusPill } from "./marks.tsx";
import { MediaThumb } from "./thumb.tsx";

/** At most five columns of at least 168 px. */
export const CARD_GRID =
  "grid grid-cols-[repeat(auto-fill,minmax(max(168px,calc((100%-48px)/5)),1fr))] gap-3";

export const MediaGridCard = memo(function MediaGridCard({ selecting, ...props }: EntryProps) {
  const { entry, selected, onToggleSelect, onPreview } = props;
  const card = useRef<HTMLDivElement>(null);
  const control = useRef<HTMLButtonElement>(null);
  const name = entryName(entry);

  const activate = ({ shiftKey }: { shiftKey: boolean }) => {
    control.current!.focus({ preventScroll: true }); // A click lands beside it.
    if (selecting) onToggleSelect(entry, shiftKey);
    else onPreview(entry);
  };
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key !== "Enter" && event.key !== " ") return;
    event.preventDefault();
    if (event.key === "Enter") activate(event);
    else onToggleSelect(entry, event.shiftKey);
  };

  return (
    <div
      ref={card}
      role="group"
      aria-label={name}
      data-selecting={selecting || undefined}
      title={entry.detail && entry.detail !== name ? entry.detail : undefined}
      {...referenceDragProps(entry.reference)}
      onClick={activate}
      className={classes(
        "group/card relative min-w-0 rounded-lg border bg-raised [contain-intrinsic-height:auto_190px] [content-visibility:auto]",
        selected ? "border-accent ring-2 ring-accent-ring" : "border-line hover:border-line-strong",
      )}
    >
      {/* The card for the keyboard. Beside the other controls, because what is inside a button isn't read out. */}
      <button
        ref={control}
        type="button"
        aria-label={name}
        aria-pressed={selecting ? selected : undefined}
        onKeyDown={onKeyDown}
        className="pointer-events-none absolute inset-0 z-1 rounded-[9px] -outline-offset-2!"
      />
      <CardContent {...props} card={card} />
    </div>
  );
});

/** Apart from its card, so that it isn't drawn again for every entry when selecting starts or ends. */
const CardContent = memo(function CardContent(
  props: Omit<EntryProps, "selecting"> & { card: RefObject<Element | null> },
) {
  const { card, entry, scenes, disabled, selected, onToggleSelect, onMove, onPreview } = props;
  const facts = useEntryFacts(entry, card);
  const name = entryName(entry);
  return (
    <>
      <div className="relative">
        <MediaThumb entry={entry} facts={facts} size="card" />
        {entry.status !== "ready" && !entry.busy && (
          <div className="pointer-events-none absolute inset-0 flex flex-col items-center justify-center gap-1.5 *:pointer-events-auto">
            <StatusPill status={entry.status} className="rounded-full bg-raised/90 px-2 py-0.5" />
            <PrimaryAction entry={entry} disabled={disabled} />
          </div>
        )}
        <SelectCheck
          label={`Select ${name}`}
          checked={selected}
          onToggle={(isRange) => onToggleSelect(entry, isRange)}
          className="absolute top-2 left-2 opacity-unhovered group-hover/card:opacity-100 group-data-selecting/card:opacity-100 focus-visible:opacity-100"
        />
        {entry.background && (
          <BackgroundBadge
            badge={entry.background}
            className="absolute top-1.5 right-1.5 max-w-[calc(100%-40px)]"
          />
        )}
      </div>
      <div className="pt-1 pr-1.5 pb-2.5 pl-2.5">
        <div className="flex items-center gap-1">
          <p className="min-w-0 flex-1 truncate text-sm font-medium">{name}</p>
          <EntryMenu entry={entry} disabled={disabled} onPreview={onPreview} />
        </div>
        <div className="-mt-1 flex flex-col gap-1.5 pr-1">
          <p className="text-2xs text-muted">
            {joinFacts(
              KIND_LABELS[entry.kind],
              entry.kind === "narration" && entry.title,
              facts.resolution,
              facts.size,
            )}
          </p>
          {entry.warning && <EntryWarning>{entry.warning}</EntryWarning>}
          <SceneControl entry={entry} scenes={scenes} disabled={disabled} onMove={onMove} variant="chip" />
        </div>
      </div>
    </>
  );
});
