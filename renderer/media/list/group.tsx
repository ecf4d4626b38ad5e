import { Import, WandSparkles } from "lucide-react";
import { memo, type ComponentProps } from "react";
import type { MediaItemKind } from "../../../src/shared/workspace/storyboard.ts";
import { Button, FilePicture } from "../../shell/kit/index.ts";
import { CARD_GRID, MediaGridCard } from "../entry/card.tsx";
import { SelectCheck, type EntryProps } from "../entry/controls.tsx";
import { MediaListHeader, MediaListRow } from "../entry/row.tsx";
import type { MediaSection } from "../model/groups.ts";
import { hasAll, type Selection } from "../model/selection.ts";
import type { MediaView } from "./filter-bar.tsx";

interface GroupActionProps {
  isAdding: boolean;
  onAddFiles: (sceneId: string | null) => void;
  onNew: (sceneId: string | null, kind?: MediaItemKind) => void;
}

interface MediaGroupProps extends GroupActionProps, Omit<EntryProps, "entry" | "selected" | "selecting"> {
  section: MediaSection;
  view: MediaView;
  selection: Selection;
  onToggleGroup: (ids: string[]) => void;
}

export const MediaGroup = memo(function MediaGroup(props: MediaGroupProps) {
  const { section, view, selection, onToggleGroup, isAdding, onAddFiles, onNew, ...shared } = props;
  const ids = section.entries.map(({ id }) => id);
  const Entry = view === "grid" ? MediaGridCard : MediaListRow;
  const entries = section.entries.map((entry) => (
    <Entry
      key={entry.id}
      {...shared}
      entry={entry}
      selected={selection.ids.has(entry.id)}
      selecting={selection.ids.size > 0}
    />
  ));
  const selectAll = (
    <SelectCheck
      label={`Select all in ${section.title}`}
      checked={hasAll(selection, ids)}
      onToggle={() => onToggleGroup(ids)}
    />
  );
  return (
    <section aria-label={section.title} className="flex flex-col gap-2.5">
      <SectionHeader {...{ section, isAdding, onAddFiles, onNew }} />
      {entries.length === 0 ? (
        <EmptyGroup section={section} />
      ) : view === "grid" ? (
        <div className={CARD_GRID}>{entries}</div>
      ) : (
        <div
          role="table"
          aria-label={section.title}
          className="overflow-hidden rounded-lg border border-line"
        >
          <MediaListHeader selectAll={selectAll} />
          {entries}
        </div>
      )}
    </section>
  );
});

const SectionHeader = memo(function SectionHeader({
  section: { key, title, hint, scene, sceneId, entries },
  isAdding,
  onAddFiles,
  onNew,
}: GroupActionProps & { section: MediaSection }) {
  return (
    <header className="flex items-center gap-3">
      {scene && (
        <span className="aspect-video w-20 shrink-0 overflow-hidden rounded-sm bg-sunken">
          {scene.scene.image && (
            <FilePicture path={scene.scene.image} fallback={null} className="size-full object-cover" />
          )}
        </span>
      )}
      <div className="min-w-0 flex-1">
        <h3 className={scene ? "text-2xs font-medium text-muted" : "text-sm font-semibold"}>
          {scene ? `Scene ${scene.number}` : title}{" "}
          <span className="ml-1 font-mono text-2xs font-normal text-faint">{entries.length}</span>
        </h3>
        {scene && <p className="truncate text-sm font-semibold">{title}</p>}
        {hint && <p className="truncate text-xs text-muted">{hint}</p>}
      </div>
      {sceneId !== undefined && (
        <div className="flex">
          <GroupButton
            icon={<Import />}
            busy={isAdding}
            disabled={isAdding}
            onClick={() => onAddFiles(sceneId)}
          >
            Add file
          </GroupButton>
          <GroupButton icon={<WandSparkles />} onClick={() => onNew(sceneId)}>
            New with AI
          </GroupButton>
        </div>
      )}
      {key === "generated-video" && (
        <GroupButton icon={<WandSparkles />} onClick={() => onNew(null, key)}>
          New AI video
        </GroupButton>
      )}
    </header>
  );
});

const GroupButton = (props: ComponentProps<typeof Button>) => (
  <Button {...props} variant="ghost" size="sm" className="h-7! text-muted" />
);

const EmptyGroup = ({ section: { key, sceneId } }: { section: MediaSection }) => (
  <p className="rounded-lg border border-dashed border-line-strong px-4 py-3.5 text-sm text-muted">
    {key === "generated-video"
      ? "No AI video yet. Make a short clip from a description, or add one to a scene on the storyboard."
      : sceneId
        ? "No media for this scene. Add a file, or make one with AI."
        : "Nothing here yet."}
  </p>
);
