import type { NodePreview } from "../../../../src/shared/studio.ts";
import { NODE_HEIGHT } from "../dimensions.ts";
import type { DrawnClip } from "./drawn-clip.ts";

const MIN_TILE_PX = 16;

/** One still across the clip, or a row of pictures that each show the moment under their own middle. */
export function Thumbnails({ preview, drawn }: { preview: NodePreview; drawn: DrawnClip }) {
  const { frames, visual, aspect } = preview;
  if (visual === "static")
    return <Picture url={frames[0]!.url} className="absolute inset-0 size-full object-top" />;

  const { from, to, width, pixelsPerFrame } = drawn;
  const tileWidth = Math.max(MIN_TILE_PX, Math.round((NODE_HEIGHT - 2) * aspect));
  const count = Math.max(1, Math.ceil(width / tileWidth));
  const first = Math.min(count - 1, Math.floor((from * pixelsPerFrame) / tileWidth));
  const last = Math.min(count, Math.max(first + 1, Math.ceil((to * pixelsPerFrame) / tileWidth)));
  // In shares of the clip, the row keeps to its frames while a zoom stretches the clip.
  const share = (tiles: number) => `${((tiles * tileWidth) / width) * 100}%`;
  return (
    <div className="absolute inset-y-0 flex" style={{ left: share(first), width: share(last - first) }}>
      {Array.from({ length: last - first }, (_, index) => {
        const tile = first + index;
        const frame = ((tile + 0.5) * tileWidth) / pixelsPerFrame;
        return (
          <Picture
            key={tile}
            url={nearestFrame({ frames, frame })}
            className="h-full min-w-0 flex-1 border-r border-picture-shade/30 last:border-r-0"
          />
        );
      })}
    </div>
  );
}

const Picture = ({ url, className }: { url: string; className: string }) => (
  <img src={url} alt="" draggable={false} decoding="sync" className={`object-cover ${className}`} />
);

/** Frames are in rising order. Of two that are equally near, the earlier one is shown. */
export function nearestFrame({ frames, frame }: { frames: NodePreview["frames"]; frame: number }): string {
  const after = frames.findIndex((sample) => sample.frame > frame);
  const next = frames.at(after)!;
  const previous = after > 0 ? frames[after - 1]! : next;
  return frame - previous.frame <= next.frame - frame ? previous.url : next.url;
}
