import { useEffect, useEffectEvent } from "react";
import { scriptWorkFor } from "../../planning/index.ts";
import { toast, toastError } from "../../shell/kit/index.ts";
import { scriptFile, storyboardFile, useWorkspace } from "../../shell/workspace/index.ts";
import { takeUnfinished } from "../../unfinished.ts";
import { mediaWorkFor, unfinishedNotice } from "./media-work.ts";

/** The workspaces whose notices were shown. Signing in again brings back the screen only: what it had begun has gone on. */
const told = new WeakSet<object>();

/** Tells whoever opens the workspace what an earlier page has left ungenerated, and offers to go on with it. */
export function useUnfinishedNotice(): void {
  const { videos, loaded, records } = useWorkspace();

  const tell = useEffectEvent(async (screen: AbortSignal) => {
    for (const [slug, ids] of takeUnfinished()) {
      const video = videos.find((one) => one.slug === slug);
      if (!video) continue;
      const script = scriptWorkFor(records.find(scriptFile(slug)), slug);
      const work = mediaWorkFor(slug, records.find(storyboardFile(slug)), script);
      // What was being made when that page went was still saved.
      const missing = await work.missing(ids).catch(() => ids);
      if (missing.length === 0 || screen.aborted) continue;
      const goOn = async () => {
        await work.load();
        await work.generateEntries(missing);
      };
      const notice = toast(`Generating for “${video.title}” was interrupted`, {
        id: unfinishedNotice(slug),
        duration: Infinity,
        action: { label: "Continue", onClick: () => void goOn().catch(toastError) },
      });
      screen.addEventListener("abort", () => toast.dismiss(notice));
    }
  });
  useEffect(() => {
    if (!loaded || told.has(records)) return undefined;
    told.add(records);
    const screen = new AbortController();
    void tell(screen.signal);
    return () => screen.abort();
  }, [loaded, records]);
}
