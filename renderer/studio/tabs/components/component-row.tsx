import { Box } from "lucide-react";
import { plural } from "../../../../src/shared/base/plural.ts";
import type { ComponentThumbnailResult } from "../../../../src/shared/studio-protocol.ts";
import type { ComponentEntry } from "../../../../src/shared/workspace/files.ts";
import { referenceDragProps } from "../../../assistant/index.ts";
import { classes } from "../../../shell/kit/index.ts";
import { Thumbnail } from "./thumbnails.tsx";

interface ComponentRowProps {
  component: ComponentEntry;
  thumbnail: ComponentThumbnailResult | undefined;
  active: boolean;
  /** The video on show uses it. */
  inVideo: boolean;
  onSelect: () => void;
}

/** A component in the list; it can be dragged into the chat. */
export function ComponentRow({ component, thumbnail, active, inVideo, onSelect }: ComponentRowProps) {
  const { path, name, usages } = component;
  return (
    <button
      type="button"
      aria-current={active || undefined}
      onClick={onSelect}
      {...referenceDragProps({ kind: "component", id: path, label: name, path })}
      className={classes(
        "flex w-full items-center gap-3 rounded-md p-1.5 text-left transition-colors -outline-offset-2!",
        active ? "bg-accent-soft" : "hover:bg-hover",
      )}
    >
      <Thumbnail thumbnail={thumbnail} />
      <span className="min-w-0 flex-1">
        <span className="flex items-center gap-1.5 text-sm font-medium">
          <Box size={13} className={classes("shrink-0", inVideo ? "text-accent-ink" : "text-muted")} />
          <span className="min-w-0 wrap-anywhere">{name}</span>
        </span>
        <span className="block truncate font-mono text-2xs text-muted">{path}</span>
        <span className="block truncate text-2xs text-muted">{usageText(usages)}</span>
      </span>
    </button>
  );
}

function usageText(usages: ComponentEntry["usages"]): string {
  if (usages.length === 0) return "Not used yet";
  const videos = new Set(usages.map(({ video }) => video)).size;
  return `${plural(usages.length, "clip")}${videos > 1 ? ` in ${videos} videos` : ""}`;
}
