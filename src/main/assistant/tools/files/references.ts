/** Who uses a file: the clips that show it, and the modules that import it. */
import { posix } from "node:path";
import { isComponentClip, listAllClips } from "../../../../shared/schema/index.ts";
import { videoPaths } from "../../../../shared/workspace/videos.ts";
import { existsInside, followLinks, leadsInside, type Workspace } from "../../../workspace/index.ts";
import { orNull } from "../../texts.ts";

export interface ComponentUse {
  video: string;
  manifest: string;
  /** At every depth. `component` is the path as the manifest spells it. */
  clips: { id: string; component: string }[];
}

/** One entry for each valid video that shows the component. */
export function referencesTo(workspace: Workspace, path: string): ComponentUse[] {
  if (!existsInside(workspace.root, path)) return [];
  return workspace.listVideos().flatMap(({ slug }) => {
    const manifest = videoPaths(slug).manifest;
    if (!leadsInside(workspace.root, manifest)) return []; // A move would change it.
    const timeline = workspace.loadManifest(slug).manifest;
    const clips = (timeline ? listAllClips(timeline) : [])
      .filter(isComponentClip)
      .filter(({ component }) => realName(workspace, besideOf(manifest, component)) === path);
    return clips.length > 0 ? [{ video: slug, manifest, clips }] : [];
  });
}

const SCRIPT_ENDING = /\.[jt]sx?$/;
const RELATIVE_IMPORT = /\bfrom\s*["'](\.\.?\/[^"'\n]*)["']/g;

/** The files with a relative `from` clause that names the file. */
export function importersOf(workspace: Workspace, path: string): string[] {
  const target = path.replace(SCRIPT_ENDING, "");
  const imports = (file: string) =>
    (orNull(() => workspace.readText(file)) ?? "")
      .matchAll(RELATIVE_IMPORT)
      .some(([, name]) => besideOf(file, name!).replace(SCRIPT_ENDING, "") === target);
  return workspace
    .walk("", (rel) => SCRIPT_ENDING.test(rel) && rel !== path)
    .map((file) => file.path)
    .filter(imports);
}

const realName = ({ root }: Workspace, path: string) => orNull(() => followLinks(root, path));

/** The workspace path of what a file refers to from its own folder. */
const besideOf = (file: string, relative: string) => posix.join(posix.dirname(file), relative);
