import { memo, useRef, type MouseEvent, type ReactNode, type RefObject } from "react";
import { referenceDragProps } from "../../assistant/index.ts";
import { classes } from "../../shell/kit/index.ts";
import { entryName, joinFacts, KIND_ICONS, KIND_LABELS, type MediaEntry } from "../model/entry.ts";
import { EntryMenu, PrimaryAction, SceneControl, SelectCheck, type EntryProps } from "./controls.tsx";
import { useEntryFacts, type EntryFacts } from "./facts.ts";
import { BackgroundBadge, EntryWarning, StatusPill } from "./marks.tsx";
import { MediaThumb } from "./thumb.tsx";

/**
 * The columns follow the width of the scrolling area: the scene joins at 576 px, the type at 768, details at 1024.
 * Just above each step, picture, details and scene give way so that the name can still be read.
 */
const LIST_COLUMNS = classes(
  "grid items-center gap-x-3 px-3",
  "grid-cols-[16px_minmax(48px,96px)_minmax(72px,1fr)_minmax(84px,96px)_120px]",
  "@xl:grid-cols-[16px_minmax(48px,112px)_minmax(100px,1fr)_minmax(64px,164px)_96px_120px]",
  "@3xl:grid-cols-[16px_minmax(56px,112px)_minmax(128px,1fr)_104px_minmax(96px,164px)_96px_120px]",
  "@5xl:grid-cols-[16px_minmax(96px,128px)_minmax(160px,1fr)_104px_minmax(118px,150px)_minmax(132px,164px)_96px_120px]",
);
const SCENE = "@max-xl:hidden";
const TYPE = "@max-3xl:hidden";
const DETAILS = "@max-5xl:hidden";

export const MediaListHeader = ({ selectAll }: { selectAll: ReactNode }) => (
  <div role="row" className={`${LIST_COLUMNS} h-8 bg-panel text-2xs font-medium text-muted`}>
    <span role="columnheader">{selectAll}</span>
    {[
      ["Media", "col-span-2"],
      ["Type", TYPE],
      ["Details", DETAILS],
      ["Scene", `${SCENE} pl-2`],
      ["Status"],
      ["Actions", "text-right"],
    ].map(([heading, className]) => (
      <span key={heading} role="columnheader" className={className}>
        {heading}
      </span>
    ))}
  </div>
);

export const MediaListRow = memo(function MediaListRow({ selecting, ...props }: EntryProps) {
  const { entry, selected, onToggleSelect, onPreview } = props;
  const row = useRef<HTMLDivElement>(null);
  const onClick = ({ target, shiftKey }: MouseEvent) => {
    if (selecting) onToggleSelect(entry, shiftKey);
    else if ((target as Element).closest("[data-preview]")) onPreview(entry);
  };
  return (
    <div
      ref={row}
      role="row"
      {...referenceDragProps(entry.reference)}
      onClick={onClick}
      className={classes(
        LIST_COLUMNS,
        "border-t border-line py-2 [contain-intrinsic-height:auto_63px] [content-visibility:auto]",
        selected ? "bg-accent-soft" : "hover:bg-hover",
      )}
    >
      <RowCells {...props} row={row} />
    </div>
  );
});

/** Apart from their row, so that they aren't drawn again for every entry when selecting starts or ends. */
const RowCells = memo(function RowCells(
  props: Omit<EntryProps, "selecting"> & { row: RefObject<Element | null> },
) {
  const { row, entry, scenes, disabled, selected, onToggleSelect, onMove, onPreview } = props;
  const facts = useEntryFacts(entry, row);
  return (
    <>
      <div role="cell">
        <SelectCheck
          label={`Select ${entry.title}`}
          checked={selected}
          onToggle={(isRange) => onToggleSelect(entry, isRange)}
        />
      </div>
      <div role="cell">
        {/* The row handles its click, which selects while selecting. */}
        <button
          type="button"
          aria-label={`Preview ${entry.title}`}
          data-preview
          className="block w-full rounded-sm"
        >
          <MediaThumb entry={entry} facts={facts} size="row" />
        </button>
      </div>
      <FactCells entry={entry} facts={facts} />
      <div role="cell" className={SCENE}>
        <SceneControl entry={entry} scenes={scenes} disabled={disabled} onMove={onMove} variant="field" />
      </div>
      <div role="cell">
        <StatusPill status={entry.status} />
      </div>
      <div role="cell" className="flex justify-end gap-1">
        <PrimaryAction entry={entry} disabled={disabled} />
        <EntryMenu entry={entry} disabled={disabled} onPreview={onPreview} />
      </div>
    </>
  );
});

/** The columns Media, Type and Details. */
const FactCells = memo(function FactCells({ entry, facts }: { entry: MediaEntry; facts: EntryFacts }) {
  const { kind, title, detail, meta, background, warning } = entry;
  const name = entryName(entry);
  const Icon = KIND_ICONS[kind];
  return (
    <>
      <div role="cell" className="flex flex-col gap-0.5">
        <p title={name} className="truncate text-sm font-medium">
          {name}
        </p>
        <p className="truncate text-xs text-muted">
          {kind === "narration" ? title : detail || joinFacts(KIND_LABELS[kind], ...meta)}
        </p>
        {background && <BackgroundBadge badge={background} className="max-w-full" />}
        {warning && <EntryWarning>{warning}</EntryWarning>}
        <p className="truncate text-2xs text-faint @3xl:hidden">
          {joinFacts(KIND_LABELS[kind], facts.length, facts.resolution)}
        </p>
      </div>
      <div role="cell" className={`${TYPE} flex items-center gap-1.5 text-xs whitespace-nowrap text-muted`}>
        <Icon size={14} className="shrink-0" />
        {KIND_LABELS[kind]}
      </div>
      <div role="cell" className={`${DETAILS} font-mono text-2xs text-muted`}>
        <p className="truncate">{joinFacts(facts.length, facts.resolution) || "—"}</p>
        <p title={joinFacts(...meta)} className="truncate text-faint">
          {joinFacts(facts.format, facts.size, ...meta)}
        </p>
      </div>
    </>
  );
});
