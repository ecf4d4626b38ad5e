/** A video's three documents as files for `useSyncedRecord`. */
import type { Brief } from "../../../../src/shared/workspace/brief.ts";
import type { Script } from "../../../../src/shared/workspace/script.ts";
import type { Storyboard } from "../../../../src/shared/workspace/storyboard.ts";
import { videoPaths } from "../../../../src/shared/workspace/videos.ts";
import { api } from "../../../api.ts";
import type { RecordFile } from "./synced-record.ts";

export const briefFile = (slug: string): RecordFile<Brief> => ({
  path: videoPaths(slug).brief,
  quietMs: 600,
  read: () => api.videos.getBrief(slug),
  write: (brief, base) => api.videos.saveBrief(slug, { ...brief }, base),
  normal: (brief) => ({ ...brief, title: brief.title.trim(), body: brief.body.trim() }),
  complete: (brief, stored) => (brief.title.trim() ? brief : { ...brief, title: stored.title }),
});

export const scriptFile = (slug: string): RecordFile<Script> => ({
  path: videoPaths(slug).script,
  read: () => api.videos.getScript(slug),
  write: (script, base) => api.videos.saveScript(slug, script, base),
});

export const storyboardFile = (slug: string): RecordFile<Storyboard> => ({
  path: videoPaths(slug).storyboard,
  read: () => api.videos.getStoryboard(slug),
  write: (board, base) => api.videos.saveStoryboard(slug, board, base),
});
