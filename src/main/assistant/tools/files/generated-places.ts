import { hasGeneratedName } from "../../../media/index.ts";

const NARRATION = /^assets\/(audio|video)\/([^/]+)\.(mp3|mp4|wav|alignment\.json)$/;

/**
 * Whether generating, recording or rendering for one of the videos replaces or deletes a file here without asking. Most
 * disks take any letter case for a name, so it doesn't count.
 */
export function isReplacedFreely(path: string, slugs: readonly string[]): boolean {
  const file = path.toLowerCase();
  const narration = NARRATION.exec(file)?.[2];
  return (
    (file.startsWith("assets/") && hasGeneratedName(file)) ||
    slugs
      .map((slug) => slug.toLowerCase())
      .some(
        (slug) =>
          narration?.startsWith(`${slug}-`) ||
          file === `videos/${slug}/recording.transcript.json` ||
          [`videos/${slug}/narration/`, `videos/${slug}/out/stills/`].some((folder) =>
            file.startsWith(folder),
          ),
      )
  );
}
