import { useCallback, useDeferredValue, useEffect, useLayoutEffect, useMemo, useRef, useState } from "react";
import { plural } from "../../../src/shared/base/plural.ts";
import { DEFAULT_VIDEO_MODEL } from "../../../src/shared/media/video-models.ts";
import type { MediaItemKind, Storyboard } from "../../../src/shared/workspace/storyboard.ts";
import { recallText, rememberText } from "../../local-storage.ts";
import { Button, classes, toast } from "../../shell/kit/index.ts";
import { useStore } from "../../store.ts";
import { VideoModelPicker } from "../dialog/model-picker.tsx";
import type { MediaEntry } from "../model/entry.ts";
import {
  groupEntries,
  hasNoMedia,
  isFiltering,
  NO_FILTERS,
  offeredFilters,
  type Grouping,
} from "../model/groups.ts";
import { hasAll, keepExisting, NO_SELECTION, toggleGroup, toggleSelect } from "../model/selection.ts";
import { addingTo, type MediaWork } from "../work/media-work.ts";
import { MediaBulkBar } from "./bulk-bar.tsx";
import { MediaEmptyState } from "./empty-state.tsx";
import { MediaFilterBar, type MediaView } from "./filter-bar.tsx";
import { MediaGroup } from "./group.tsx";

const VIEW_KEY = "ostrel.media.view";
const readMediaView = (): MediaView => (recallText(VIEW_KEY) === "list" ? "list" : "grid");

const idsOf = (entries: readonly MediaEntry[]) => entries.map(({ id }) => id);

interface MediaListProps {
  entries: MediaEntry[];
  board: Storyboard;
  work: MediaWork;
  /** Several entries are being generated. */
  disabled: boolean;
  onPlan: () => void;
  /** This and `onPreview` must stay the same, or every entry is drawn again. */
  onNew: (sceneId: string | null, kind?: MediaItemKind) => void;
  onPreview: (entry: MediaEntry) => void;
}

/** The entries as the user has filtered, grouped and selected them. */
export function MediaList({ entries, board, work, disabled, onPlan, onNew, onPreview }: MediaListProps) {
  const { scenes } = board;
  const { busy } = useStore(work);
  const [chosenFilters, setFilters] = useState(NO_FILTERS);
  const [grouping, setGrouping] = useState<Grouping>("type");
  const [view, setView] = useState(readMediaView);
  // Typing never waits for the entries that it brings back.
  const filters = useDeferredValue(chosenFilters);
  const sections = useMemo(
    () => groupEntries(entries, scenes, grouping, filters),
    [entries, scenes, grouping, filters],
  );
  const shown = idsOf(sections.flatMap((section) => section.entries));
  const { selection, setSelection, clear, ...toggles } = useSelection(entries, shown);
  const onMove = useCallback(
    ({ id }: MediaEntry, sceneId: string | null) => work.move([id], sceneId),
    [work],
  );
  const onAddFiles = useCallback((sceneId: string | null) => work.addFiles(sceneId), [work]);

  if (hasNoMedia(entries) && !isFiltering(chosenFilters) && selection.ids.size === 0) {
    return (
      <MediaEmptyState
        isAdding={busy.includes(addingTo(null))}
        onPlan={onPlan}
        onAdd={() => onAddFiles(null)}
      />
    );
  }

  const selected = entries.filter(({ id }) => selection.ids.has(id));
  const remove = async (removed: MediaEntry[]) => {
    clear();
    if (await work.remove(idsOf(removed)))
      toast.success(`Removed ${plural(removed.length, "item")} from media`);
  };
  const isAllDone = filters.todoOnly && !filters.query && filters.type === "all";
  return (
    <>
      <MediaFilterBar
        types={offeredFilters(entries, chosenFilters.type)}
        filters={chosenFilters}
        onFilters={setFilters}
        grouping={grouping}
        onGrouping={setGrouping}
        view={view}
        onView={(chosen) => {
          setView(chosen);
          rememberText(VIEW_KEY, chosen);
        }}
        model={
          <VideoModelPicker
            variant="chip"
            value={board.videoDefaults?.model ?? null}
            inherit={{ label: "Ostrel default", modelId: DEFAULT_VIDEO_MODEL }}
            onChange={(model) => work.setDefaultModel(model)}
          />
        }
      />
      <div className="@container min-h-0 flex-1 overflow-y-auto">
        <div
          className={classes(
            "mx-auto flex flex-col gap-7 p-4",
            view === "grid" ? "max-w-[1360px]" : "max-w-[1200px]",
            selected.length > 0 && "pb-24",
          )}
        >
          {sections.map((section) => (
            <MediaGroup
              key={section.key}
              isAdding={busy.includes(addingTo(section.sceneId ?? null))}
              {...{ section, view, scenes, selection, disabled }}
              {...{ ...toggles, onMove, onPreview, onAddFiles, onNew }}
            />
          ))}
          {shown.length === 0 ? (
            <div className="flex flex-col items-center gap-3 py-12 text-muted">
              <p>{isAllDone ? "Nothing left to make or import." : "No media matches."}</p>
              {isFiltering(filters) && <Button onClick={() => setFilters(NO_FILTERS)}>Clear filters</Button>}
            </div>
          ) : (
            <Button
              variant="ghost"
              size="sm"
              onClick={() =>
                setSelection({ ...selection, ids: new Set(hasAll(selection, shown) ? [] : shown) })
              }
              className="-mt-3 self-center text-muted"
            >
              {hasAll(selection, shown) ? "Clear selection" : `Select all ${shown.length}`}
            </Button>
          )}
        </div>
      </div>
      {selected.length > 0 && (
        <MediaBulkBar
          selected={selected}
          scenes={scenes}
          disabled={disabled}
          onGenerate={(chosen) => void work.generateEntries(idsOf(chosen))}
          onMove={(moved, sceneId) => work.move(idsOf(moved), sceneId)}
          onRemove={remove}
          onClear={clear}
        />
      )}
    </>
  );
}

/** The selection, which Escape clears. Its callbacks stay the same when the order of the shown entries changes. */
function useSelection(entries: readonly MediaEntry[], shown: readonly string[]) {
  const [stored, setSelection] = useState(NO_SELECTION);
  const selection = keepExisting(stored, idsOf(entries));
  if (selection !== stored) setSelection(selection);

  const order = useRef(shown);
  useLayoutEffect(() => void (order.current = shown));
  const [callbacks] = useState(() => ({
    clear: () => setSelection((now) => (now.ids.size > 0 ? { ...now, ids: new Set() } : now)),
    onToggleSelect: ({ id }: MediaEntry, isRange: boolean) =>
      setSelection((now) => toggleSelect(now, id, isRange, order.current)),
    onToggleGroup: (ids: string[]) => setSelection((now) => toggleGroup(now, ids)),
  }));

  useEffect(() => {
    // What closes a menu or dialog is used up.
    const onKeyDown = ({ key, defaultPrevented }: KeyboardEvent) =>
      key === "Escape" && !defaultPrevented && callbacks.clear();
    addEventListener("keydown", onKeyDown);
    return () => removeEventListener("keydown", onKeyDown);
  }, [callbacks]);
  return { selection, setSelection, ...callbacks };
}
