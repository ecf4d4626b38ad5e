/**
 * The files of a video's narration. Section and take ids come from documents that anybody may have written, so every
 * path that is written or deleted is made here.
 */
import fs from "node:fs";
import path from "node:path";
import { alignmentPathFor } from "../../../shared/transcript.ts";
import type { ScriptSection } from "../../../shared/workspace/script.ts";
import {
  isFolderName,
  isLink,
  leadsInside,
  resolveInside,
  writeJson,
  type Workspace,
} from "../../workspace/index.ts";

/** Returns workspace paths. Throws for an id that isn't one plain name. */
export function narrationPaths(slug: string) {
  const folder = `videos/${plainName(slug)}/narration`;
  return {
    session: `${folder}/session.json`,
    training: `assets/audio/${slug}-narration.wav`,
    section(sectionId: string) {
      const takes = `${folder}/takes/${plainName(sectionId)}`;
      const finalAudio = `assets/audio/${slug}-${sectionId}.mp3`;
      return {
        takes,
        cutAudio: `${folder}/cut/${sectionId}.wav`,
        cutVideo: `${folder}/cut/${sectionId}.mkv`,
        mastered: `${folder}/cut/${sectionId}.mastered.wav`,
        preview: `${folder}/preview/${sectionId}.wav`,
        finalAudio,
        alignment: alignmentPathFor({ audio: finalAudio }),
        finalVideo: `assets/video/${slug}-${sectionId}.mp4`,
        take(takeId: string) {
          const stem = `${takes}/${plainName(takeId)}`;
          return { audio: `${stem}.wav`, video: `${stem}.webm`, transcript: `${stem}.transcript.json` };
        },
      };
    },
  };
}

function plainName(id: string): string {
  if (isFolderName(id)) return id;
  throw new Error(`The id "${id}" can't be used in a file's name. Change it to letters and digits.`);
}

/** Whether a section's sound is its committed take, and not a voice's or a file that was attached later. */
export const playsTake = (slug: string, { id, take, audio }: ScriptSection): boolean =>
  Boolean(take) && isFolderName(id) && (!audio || audio === narrationPaths(slug).section(id).finalAudio);

/**
 * Returns the absolute path of a file that is about to be replaced or deleted. The app makes no links in a narration
 * folder, and one that came with the workspace would lead to somebody's other files, so such a path throws.
 */
export function writablePath({ root }: Workspace, file: string): string {
  const absolute = resolveInside(root, file);
  for (
    let folder = path.posix.dirname(file);
    IN_NARRATION.test(folder);
    folder = path.posix.dirname(folder)
  ) {
    if (isLink(resolveInside(root, folder))) {
      throw new Error(`${folder} is a link. Replace it with a folder to keep recordings there.`);
    }
  }
  return absolute;
}

const IN_NARRATION = /^videos\/[^/]+\/narration(\/|$)/;
/** Writes a JSON file of the narration folder, in place of a link and not through it. */
export function writeRecord(workspace: Workspace, file: string, record: unknown): void {
  const absolute = writablePath(workspace, file);
  fs.mkdirSync(path.dirname(absolute), { recursive: true });
  if (isLink(absolute)) fs.rmSync(absolute);
  writeJson(absolute, record);
}

/**
 * Deletes files and folders. One that can't be deleted stays: nothing refers to it any more. So does one in a linked
 * folder outside the workspace, where it may be the user's own.
 */
export function removeFiles(workspace: Workspace, files: readonly string[]): void {
  for (const file of files) {
    try {
      const absolute = writablePath(workspace, file);
      if (!leadsInside(workspace.root, path.posix.dirname(file))) continue;
      fs.rmSync(absolute, { recursive: true, force: true });
    } catch (error) {
      console.error("[narration]", error);
    }
  }
}

/** Deletes a section's takes and what was made of them in the narration folder. The final files in `assets` stay. */
export function removeRecordings(workspace: Workspace, slug: string, sectionId: string): void {
  const { takes, cutAudio, cutVideo, mastered, preview } = narrationPaths(slug).section(sectionId);
  removeFiles(workspace, [takes, cutAudio, cutVideo, mastered, preview]);
}
