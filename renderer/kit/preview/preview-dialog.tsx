import { createContext, use, useState, type ReactNode } from "react";
import { api } from "../../api.ts";
import { Dialog } from "../controls/dialog.tsx";
import { Centered } from "../controls/spinner.tsx";
import { monoClass } from "../fields/look.ts";
import { MediaPreview } from "./media-preview.tsx";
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
  // What it showed stays while it goes away.
  const [shown, setShown] = useState(preview);
  if (preview && preview !== shown) setShown(preview);
  return (
    <Dialog open={preview !== null} onClose={onClose} title={shown?.title} width={860}>
      {shown && (
        <>
          <div
            key={shown.path}
            className="h-[min(60vh,520px)] overflow-hidden rounded-lg border border-line bg-sunken"
          >
            {shown.kind === "component" ? (
              (playComponent?.(shown.path) ?? <Centered>Components can't be played here yet.</Centered>)
            ) : (
              <MediaPreview
                src={shown.url ?? api.files.mediaUrl(shown.path)}
                kind={shown.kind}
                title={shown.title}
                autoPlay={shown.kind !== "image"}
              />
            )}
          </div>
          <p className={`${monoClass} py-3 text-2xs break-all text-muted select-text`}>{shown.path}</p>
        </>
      )}
    </Dialog>
  );
}
