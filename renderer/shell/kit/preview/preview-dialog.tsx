import { createContext, use, type ReactNode } from "react";
import { useFileSource } from "../../../file-source.ts";
import { Dialog } from "../overlays/dialog.tsx";
import { Centered } from "../controls/spinner.tsx";
import { monoClass } from "../fields/look.ts";
import { MediaPreview, type MediaPreviewProps } from "./media-preview.tsx";
import type { PreviewKind } from "./preview-kind.ts";

export interface PreviewRequest {
  title: string;
  /** Relative to the workspace. */
  path: string;
  kind: PreviewKind;
  /** Played in place of the file, as with a processed background. */
  url?: string;
}

/** Plays a component's file. The screen that can do so provides it; without it a dialog shows media only. */
export const ComponentPlayer = createContext<((path: string) => ReactNode) | null>(null);

export interface PreviewDialogProps {
  preview: PreviewRequest | null;
  onClose: () => void;
}

export function PreviewDialog({ preview, onClose }: PreviewDialogProps) {
  const playComponent = use(ComponentPlayer);
  return (
    <Dialog open={preview !== null} onClose={onClose} title={preview?.title} width={860}>
      {preview && (
        <>
          <div
            key={preview.path}
            className="h-[min(60vh,520px)] overflow-hidden rounded-lg border border-line bg-sunken"
          >
            {preview.kind === "component" ? (
              (playComponent?.(preview.path) ?? <Centered>Components can't be played here yet.</Centered>)
            ) : (
              <FilePreview {...preview} kind={preview.kind} />
            )}
          </div>
          <p className={`${monoClass} py-3 text-2xs break-all text-muted select-text`}>{preview.path}</p>
        </>
      )}
    </Dialog>
  );
}

function FilePreview({ path, url, title, kind }: PreviewRequest & Pick<MediaPreviewProps, "kind">) {
  const source = useFileSource(path);
  return <MediaPreview src={url ?? source} kind={kind} title={title} autoPlay={kind !== "image"} />;
}
