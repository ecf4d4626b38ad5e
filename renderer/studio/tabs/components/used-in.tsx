import type { ComponentEntry } from "../../../../src/shared/workspace/files.ts";
import { Tooltip } from "../../../shell/kit/index.ts";

/** The clips that a component draws. */
export const UsedIn = ({ usages }: Pick<ComponentEntry, "usages">) => (
  <div className="flex min-h-9 shrink-0 items-center gap-1.5 overflow-x-auto border-b border-line px-4 text-xs whitespace-nowrap text-muted [scrollbar-width:none]">
    <span className="mr-1">Used in</span>
    {usages.length === 0 && "Not used by any video yet."}
    {usages.map(({ video, videoTitle, clipId, clipTitle, trackId }) => (
      <Tooltip
        key={`${video}/${clipId}`}
        side="bottom"
        content={`${videoTitle} › ${clipTitle} (track ${trackId})`}
      >
        <span className="rounded-sm bg-hover px-1.5 py-0.5">
          {videoTitle} › <span className="text-ink">{clipTitle}</span>
        </span>
      </Tooltip>
    ))}
  </div>
);
