import { Download, Images } from "lucide-react";
import { useState } from "react";
import { plural } from "../../../../src/shared/base/plural.ts";
import { ALIGNMENT_EXTENSION } from "../../../../src/shared/transcript.ts";
import type { AssetEntry } from "../../../../src/shared/workspace/files.ts";
import { api } from "../../../api.ts";
import { useFileDrop } from "../../../assistant/index.ts";
import {
  Button,
  DropOverlay,
  EmptyState,
  MenuChoice,
  MenuLabel,
  PreviewDialog,
  toast,
  toastError,
  useBusyAction,
  ViewToolbar,
  type PreviewRequest,
} from "../../../shell/kit/index.ts";
import { fileDropKind, importDroppedMedia, useWorkspaceQuery } from "../../../shell/workspace/index.ts";
import { AssetCard } from "./asset-card.tsx";

const FILTERS = [
  { value: "all", label: "All" },
  { value: "image", label: "Images" },
  { value: "audio", label: "Audio" },
  { value: "video", label: "Video" },
] as const;
type Filter = (typeof FILTERS)[number]["value"];

/** Stills that only the brief shows, and the timing files of narrations. */
const isInternal = (path: string) =>
  path.startsWith("assets/images/concepts/") || path.endsWith(ALIGNMENT_EXTENSION);

/** The workspace's own media. */
export function AssetsTab() {
  const { data: assets = [], reload } = useWorkspaceQuery(() => api.files.assets(), []);
  const [filter, setFilter] = useState<Filter>("all");
  const [preview, setPreview] = useState<PreviewRequest | null>(null);
  const isVisible = ({ path, assetKind }: AssetEntry) =>
    !isInternal(path) && (filter === "all" || assetKind === filter);
  const visible = assets.filter(isVisible);

  const importing = useBusyAction(async () => {
    const imported = await api.files.importAssets();
    if (imported.length === 0) return;
    toast.success(`Imported ${plural(imported.length, "file")}`);
    reload();
  });
  const { dragging, dropProps } = useFileDrop({
    onFiles: async (files) => {
      const added = await addFiles(files);
      if (added === 0) return;
      toast.success(`Added ${plural(added, "asset")}`);
      reload();
    },
  });

  return (
    <div {...dropProps} className="relative flex min-h-0 flex-1 flex-col">
      <ViewToolbar
        controls={
          <div role="group" aria-label="Show" className="-ml-2 flex gap-0.5">
            {FILTERS.map(({ value, label }) => (
              <Button key={value} variant="ghost" pressed={filter === value} onClick={() => setFilter(value)}>
                {label}
              </Button>
            ))}
          </div>
        }
        controlsMenu={
          <>
            <MenuLabel>Show</MenuLabel>
            <MenuChoice label="Show" value={filter} onChange={setFilter} options={FILTERS} />
          </>
        }
        actions={[
          {
            id: "import",
            label: "Import",
            icon: <Download />,
            priority: "primary",
            busy: importing.busy,
            disabled: importing.busy,
            onSelect: importing.onClick,
          },
        ]}
      />
      <div className="min-h-0 flex-1 overflow-y-auto">
        {visible.length === 0 ? (
          <EmptyState icon={<Images />} title="No assets yet">
            Drop photos, images, audio, and video here, or import them, to use in your videos.
          </EmptyState>
        ) : (
          <ul role="list" className="grid grid-cols-[repeat(auto-fill,minmax(160px,1fr))] gap-3 p-4">
            {visible.map((asset) => (
              <li
                key={asset.path}
                className="*:[contain-intrinsic-height:auto_160px] *:[content-visibility:auto]"
              >
                <AssetCard asset={asset} onPreview={setPreview} />
              </li>
            ))}
          </ul>
        )}
      </div>
      {dragging && (
        <DropOverlay icon={<Download />} title="Drop to add assets">
          Photos, images, audio, and video
        </DropOverlay>
      )}
      <PreviewDialog preview={preview} onClose={() => setPreview(null)} />
    </div>
  );
}

/** One after another; what can't be taken is reported, and the others still are. Returns how many were. */
async function addFiles(files: readonly File[]): Promise<number> {
  let added = 0;
  for (const file of files) {
    if (fileDropKind(file) !== "media") {
      toast.error(`${file.name || "That file"} is not a photo, image, audio file, or video.`);
      continue;
    }
    try {
      await importDroppedMedia(file);
      added++;
    } catch (error) {
      toastError(error);
    }
  }
  return added;
}
