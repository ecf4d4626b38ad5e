import { File, Film, Music } from "lucide-react";
import type { KeyboardEvent } from "react";
import { formatBytes } from "../../../../src/shared/assistant/attachments.ts";
import type { AssetEntry } from "../../../../src/shared/workspace/files.ts";
import { referenceDragProps } from "../../../assistant/index.ts";
import {
  classes,
  FileName,
  FilePicture,
  previewKindFor,
  Tooltip,
  type PreviewRequest,
} from "../../../shell/kit/index.ts";

const ICONS = { audio: Music, video: Film, other: File };

interface AssetCardProps {
  asset: AssetEntry;
  onPreview: (preview: PreviewRequest) => void;
}

/** A file of the library; it can be dragged into the chat. */
export function AssetCard({ asset, onPreview }: AssetCardProps) {
  const { path, name, size, assetKind } = asset;
  const kind = previewKindFor(path);
  const preview = () => kind && onPreview({ title: name, path, kind });
  const Icon = assetKind === "image" ? null : ICONS[assetKind];
  const opens = kind && {
    role: "button",
    tabIndex: 0,
    onDoubleClick: preview,
    onKeyDown: (event: KeyboardEvent) => {
      if (event.key !== "Enter") return;
      event.preventDefault(); // Else the key presses the button that the dialog gives the focus.
      preview();
    },
  };
  return (
    <Tooltip content={kind && "Double-click to preview"}>
      <div
        aria-label={name}
        {...referenceDragProps({ kind: "asset", id: path, label: name, path })}
        {...opens}
        className={classes(
          "overflow-hidden rounded-lg border border-line bg-raised transition-colors",
          kind && "hover:border-line-strong",
        )}
      >
        <div className="relative grid aspect-video place-items-center bg-sunken text-muted">
          {Icon ? (
            <Icon size={26} strokeWidth={1.5} />
          ) : (
            <FilePicture path={path} className="absolute inset-0 size-full object-contain" />
          )}
        </div>
        <div className="px-2.5 py-2">
          <FileName path={path} className="text-sm" />
          <p className="font-mono text-2xs text-muted">{formatBytes(size)}</p>
        </div>
      </div>
    </Tooltip>
  );
}
