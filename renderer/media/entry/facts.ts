import { useEffect, useMemo, useSyncExternalStore, type RefObject } from "react";
import { formatBytes } from "../../../src/shared/assistant/attachments.ts";
import { formatSeconds } from "../../../src/shared/base/times.ts";
import { assetKind, extensionOf } from "../../../src/shared/workspace/files.ts";
import { useFileSource } from "../../file-source.ts";
import type { MediaEntry } from "../model/entry.ts";
import { fileFacts, type MediaInfo } from "./media-info.ts";

/** How far outside the scrolling area an entry starts to read its file. */
const NEAR = "200px";

/** What an entry shows of its file. */
export interface EntryFacts {
  /** The address of a picture, clip or sound. */
  source?: string;
  /** Undefined while the file is still to be read. */
  info?: MediaInfo;
  length?: string;
  format?: string;
  resolution?: string;
  size?: string;
}

const NOTHING: MediaInfo = {};
const never = () => () => {};

/** The file is read when the entry's element comes near the view. */
export function useEntryFacts(entry: MediaEntry, element: RefObject<Element | null>): EntryFacts {
  const path = (entry.kind !== "component" && entry.path) || "";
  const { size, durationSeconds } = entry;
  const source = useFileSource(path);
  const kind = assetKind(path);
  const file = kind === "other" ? undefined : fileFacts(kind, size, source);
  const info = useSyncExternalStore(file?.subscribe ?? never, () => (file ? file.state : NOTHING));

  useEffect(() => {
    if (!file || info) return;
    let release: (() => void) | undefined;
    const look = (changes: IntersectionObserverEntry[]) => {
      release?.();
      release = changes.at(-1)!.isIntersecting ? file.want() : undefined;
    };
    const observer = new IntersectionObserver(look, { scrollMargin: NEAR } as IntersectionObserverInit);
    observer.observe(element.current!);
    return () => {
      observer.disconnect();
      release?.();
    };
  }, [file, info, element]);

  return useMemo(() => {
    const seconds = durationSeconds ?? info?.durationSeconds;
    const format = extensionOf(path).slice(1).toUpperCase();
    return {
      source: file && source,
      info,
      length: seconds === undefined ? undefined : formatLength(seconds),
      format: format.length <= 4 ? format : undefined,
      resolution: info?.width && info.height ? `${info.width}×${info.height}` : undefined,
      size: size ? formatBytes(size) : undefined,
    };
  }, [path, size, durationSeconds, source, file, info]);
}

const formatLength = (seconds: number) => (seconds < 10 ? `${seconds.toFixed(1)}s` : formatSeconds(seconds));
