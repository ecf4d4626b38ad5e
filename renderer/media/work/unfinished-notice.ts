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

  const goOn = async (slug: string, ids: readonly string[]) => {
    const script = scriptWorkFor(records.find(scriptFile(slug)), slug);
    const work = mediaWorkFor(slug, records.find(storyboardFile(slug)), script);
    await work.load();
    await work.generateEntries(ids);
  };

  const tell = useEffectEvent(() =>
    takeUnfinished().flatMap(([slug, ids]) => {
      const video = videos.find((one) => one.slug === slug);
      if (!video) return [];
      return toast(`Generating for “${video.title}” was interrupted`, {
        id: unfinishedNotice(slug),
        duration: Infinity,
        action: { label: "Continue", onClick: () => void goOn(slug, ids).catch(toastError) },
      });
    }),
  );
  useEffect(() => {
    if (!loaded || told.has(records)) return undefined;
    told.add(records);
    const notices = tell();
    return () => notices.forEach(toast.dismiss);
  }, [loaded, records]);
}
