import { findMedia, videoSources, type Storyboard } from "../../../shared/workspace/storyboard.ts";
import { VideoPlanError } from "./plan.ts";

/** The ids, each once and after those of them that it depends on. Throws on a loop. */
export function orderByDependencies(board: Storyboard, ids: readonly string[]): string[] {
  const ordered = new Set<string>();
  const visit = (id: string, waiting: readonly string[]) => {
    if (ordered.has(id) || !ids.includes(id)) return;
    if (waiting.includes(id)) {
      const titles = [...waiting.slice(waiting.indexOf(id)), id].map(
        (one) => findMedia(board, one)?.asset.title || one,
      );
      throw new VideoPlanError(
        `These clips depend on each other in a loop: ${titles.join(" → ")}. Unlink one of them.`,
      );
    }
    for (const source of videoSources(findMedia(board, id)?.asset)) visit(source, [...waiting, id]);
    ordered.add(id);
  };
  for (const id of ids) visit(id, []);
  return [...ordered];
}
