import { useEffect, useState } from "react";
import type { FilePeaks } from "../../../../src/shared/media/file-peaks.ts";
import type { NodePreview } from "../../../../src/shared/studio-protocol.ts";
import { api } from "../../../api.ts";
import { fileSource } from "../../../file-source.ts";
import { loadFilePeaks } from "../../../shell/kit/index.ts";

/** Previews are dear to make, so they are asked for when nothing has changed for so long. Milliseconds. */
const REQUEST_DELAY_MS = 500;

type Previews = ReadonlyMap<string, NodePreview>;
const NONE: Previews = new Map();

interface WantedPreviews {
  slug: string;
  formatId: string;
  /** The clips on show. Previews of others stay for when they come back. */
  clipIds: readonly string[];
  /** Another text means that previews may be out of date. */
  revision: string;
  paused: boolean;
}

/** Pictures and sounds of clips, by clip id, as they come in. */
export function useNodePreviews({ slug, formatId, clipIds, revision, paused }: WantedPreviews): Previews {
  const [previews, setPreviews] = useState(NONE);
  const scope = `${slug}/${formatId}`;
  const [shownScope, setShownScope] = useState(scope);
  if (scope !== shownScope) {
    setShownScope(scope);
    setPreviews(NONE);
  }

  useEffect(
    () =>
      api.studio.onNodePreview((preview) => {
        if (preview.video !== slug) return;
        setPreviews((known) =>
          known.get(preview.clipId)?.key === preview.key
            ? known
            : new Map(known).set(preview.clipId, preview),
        );
      }),
    [slug],
  );

  const wanted = JSON.stringify(clipIds);
  useEffect(() => {
    const ids = JSON.parse(wanted) as string[];
    if (paused || ids.length === 0) return;
    const ask = () => void api.studio.nodePreviews(slug, formatId, ids).catch(() => {});
    const timer = setTimeout(ask, REQUEST_DELAY_MS);
    return () => clearTimeout(timer);
  }, [slug, formatId, wanted, revision, paused]);
  return previews;
}

/** The waveforms of all that the previews play, by workspace path. */
export function usePeaks(previews: Previews): ReadonlyMap<string, FilePeaks> {
  const [peaks, setPeaks] = useState<ReadonlyMap<string, FilePeaks>>(new Map());
  const paths = new Set(previews.values().flatMap(({ audio }) => audio.map(({ src }) => src)));
  // A sound that has changed since has another source; its clips come with another preview then.
  const wanted = JSON.stringify([...paths].sort().map((path) => [path, fileSource(path)]));
  useEffect(() => {
    let isCurrent = true;
    for (const [path, source] of JSON.parse(wanted) as [string, string][]) {
      void loadFilePeaks(source).then((found) => {
        if (!found || !isCurrent) return;
        setPeaks((known) => (known.get(path) === found ? known : new Map(known).set(path, found)));
      });
    }
    return () => {
      isCurrent = false;
    };
  }, [wanted]);
  return peaks;
}
