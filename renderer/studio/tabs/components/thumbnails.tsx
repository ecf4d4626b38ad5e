import { AudioLines, Box, CircleAlert } from "lucide-react";
import { useEffect, useState } from "react";
import type { ComponentThumbnailResult } from "../../../../src/shared/studio-protocol.ts";
import type { ComponentEntry } from "../../../../src/shared/workspace/files.ts";
import { api } from "../../../api.ts";
import { Tooltip } from "../../../shell/kit/index.ts";

type Thumbnails = ReadonlyMap<string, ComponentThumbnailResult>;

/** Another key means that the picture may be another one. */
const keyOf = ({ path, updatedAt, usages: [first] }: ComponentEntry) =>
  `${path}|${updatedAt}|${first?.video ?? ""}/${first?.clipId ?? ""}`;

/** Posters of components, by path, made one after another. An old one stays until the new one is there. */
export function useComponentThumbnails(components: readonly ComponentEntry[]): Thumbnails {
  const [thumbnails, setThumbnails] = useState<Thumbnails>(new Map());
  const wanted = components.map(keyOf).join("\n");
  useEffect(() => {
    let isCurrent = true;
    void (async () => {
      for (const key of wanted.split("\n").filter(Boolean)) {
        const path = key.slice(0, key.indexOf("|"));
        const thumbnail = await api.files.componentThumbnail(path).catch(() => null);
        if (!isCurrent) return;
        if (thumbnail) setThumbnails((known) => new Map(known).set(path, thumbnail));
      }
    })();
    return () => {
      isCurrent = false;
    };
  }, [wanted]);
  return thumbnails;
}

/** The poster of a component, or what stands for it. */
export function Thumbnail({ thumbnail }: { thumbnail: ComponentThumbnailResult | undefined }) {
  const box = "grid aspect-video w-22 shrink-0 place-items-center overflow-hidden rounded-sm";
  if (!thumbnail) return <span className={`${box} animate-pulse bg-press`} />;
  if (thumbnail.kind === "image") {
    return (
      <span className={`${box} kit-checks`}>
        <img src={thumbnail.url} alt="" draggable={false} className="size-full object-cover" />
      </span>
    );
  }
  const Icon = { audio: AudioLines, none: Box, error: CircleAlert }[thumbnail.kind];
  return (
    <Tooltip content={thumbnail.kind === "error" && thumbnail.message}>
      <span className={`${box} bg-sunken ${thumbnail.kind === "error" ? "text-danger-ink" : "text-muted"}`}>
        <Icon size={18} strokeWidth={1.75} />
      </span>
    </Tooltip>
  );
}
