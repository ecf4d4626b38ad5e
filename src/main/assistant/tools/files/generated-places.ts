import { hasGeneratedName } from "../../../media/index.ts";
import type { Workspace } from "../../../workspace/index.ts";
import { orNull } from "../../texts.ts";

const NARRATION = /^assets\/(audio|video)\/([^/]+)\.(mp3|mp4|wav|alignment\.json)$/;

/**
 * Whether generating, recording or rendering for a video replaces or deletes a file here without asking. Most disks take
 * any letter case for a name, so it doesn't count.
 */
export function isReplacedFreely(workspace: Workspace, path: string): boolean {
  const file = path.toLowerCase();
  if (file.startsWith("assets/") && hasGeneratedName(file)) return true;
  const narration = NARRATION.exec(file)?.[2];
  return workspace.listVideos().some(({ slug }) => {
    const name = slug.toLowerCase();
    const folders = [`videos/${name}/narration/`, `videos/${name}/out/stills/`];
    return (
      (narration?.startsWith(`${name}-`) && isNarrationOf(workspace, slug, narration)) ||
      file === `videos/${name}/recording.transcript.json` ||
      folders.some((folder) => file.startsWith(folder))
    );
  });
}

/** Footage may be named after its video: only the names of its sections, and of the voice's training file, are taken. */
function isNarrationOf(workspace: Workspace, slug: string, name: string): boolean {
  const sections = orNull(() => workspace.getScript(slug).sections.map(({ id }) => id));
  return !sections || [...sections, "narration"].some((id) => `${slug}-${id}`.toLowerCase() === name);
}
