import { useMemo, type RefObject } from "react";
import { formatBytes } from "../../../src/shared/assistant/attachments.ts";
import { formatSeconds } from "../../../src/shared/base/times.ts";
import { assetKind, extensionOf } from "../../../src/shared/workspace/files.ts";
import { useFileSource } from "../../file-source.ts";
import { useMediaInfo, type MediaInfo } from "../../shell/kit/index.ts";
import type { MediaEntry } from "../model/entry.ts";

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

/** The file is read when the entry's element comes near the view. */
export function useEntryFacts(entry: MediaEntry, element: RefObject<Element | null>): EntryFacts {
  const path = (entry.kind !== "component" && entry.path) || "";
  const { size, durationSeconds } = entry;
  const source = useFileSource(path);
  const info = useMediaInfo(path, size, element);

  return useMemo(() => {
    const seconds = durationSeconds ?? info?.durationSeconds;
    const format = extensionOf(path).slice(1).toUpperCase();
    return {
      source: assetKind(path) === "other" ? undefined : source,
      info,
      length: seconds === undefined ? undefined : formatLength(seconds),
      format: format.length <= 4 ? format : undefined,
      resolution: info?.width && info.height ? `${info.width}×${info.height}` : undefined,
      size: size ? formatBytes(size) : undefined,
    };
  }, [path, size, durationSeconds, source, info]);
}

const formatLength = (seconds: number) => (seconds < 10 ? `${seconds.toFixed(1)}s` : formatSeconds(seconds));
