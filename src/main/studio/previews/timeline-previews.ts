import { allClipPlacementsFromManifest } from "../../../shared/schema/browser.ts";
import { errorText } from "../../../shared/base/errors.ts";
import type { NodePreview } from "../../../shared/studio-protocol.ts";
import { prepare } from "../../render/index.ts";
import type { Workspace } from "../../workspace/index.ts";
import { assetVersion } from "./asset-version.ts";
import { drawClip, prepareClip, PROVISIONAL, surveyFurther, withMedia } from "./clip-preview.ts";
import { RecentPreviews } from "./recent.ts";

export interface PreviewRequest {
  workspace: Workspace;
  slug: string;
  formatId: string;
  clipIds: readonly string[];
  /** Takes each preview as soon as it is there. */
  send: (preview: NodePreview) => void;
  /** Ends when nobody wants them any more. */
  signal: AbortSignal;
}

const recent = new RecentPreviews<NodePreview>();
const waiting: PreviewRequest[] = [];
let drawing: Promise<void> | undefined;

/** Resolves when no preview is being made: for work that nobody waits for. */
export const previewsMade = async (): Promise<void> => drawing;

/**
 * Has previews of clips made. A workspace shows one video at a time, so a later request takes the place of an earlier
 * one, also of another video.
 */
export function requestNodePreviews(request: PreviewRequest): void {
  const older = waiting.findIndex(({ workspace }) => workspace === request.workspace);
  if (older >= 0) waiting.splice(older, 1);
  waiting.push(request);
  drawing ??= drawWaiting();
}

async function drawWaiting(): Promise<void> {
  for (let request = waiting.shift(); request; request = waiting.shift()) {
    // A video that can't be drawn keeps the previews that it has. Its problems are reported elsewhere.
    await answer(request).catch(() => undefined);
  }
  drawing = undefined;
}

async function answer(request: PreviewRequest): Promise<void> {
  const { workspace, slug, formatId, clipIds, send, signal } = request;
  const isOver = () =>
    signal.aborted || workspace.closed || waiting.some((newer) => newer.workspace === workspace);
  if (isOver()) return;
  const latestAssets = await assetVersion(workspace);
  const video = await prepare(workspace, slug, formatId);
  const placements = new Map(
    allClipPlacementsFromManifest(video.manifest).map((placement) => [placement.clip.id, placement]),
  );
  const wanted = [...new Set(clipIds)].flatMap((id) => {
    const placement = placements.get(id);
    return placement ? prepareClip(workspace.root, video, placement, latestAssets) : [];
  });
  for (const { key } of wanted) {
    const known = recent.get(key);
    if (known) send(known);
  }
  for (const clip of wanted) {
    if (recent.get(clip.key)) continue;
    if (isOver()) return;
    const preview = await drawClip(clip);
    recent.remember(clip.key, preview);
    send(preview);
  }
  // The sounds of long clips come last, and give way to every other request.
  for (const clip of wanted) {
    for (let preview = recent.get(clip.key); preview?.key.endsWith(PROVISIONAL);) {
      if (isOver()) return;
      const pictures = preview;
      preview = await surveyFurther(clip).then(
        () => withMedia(pictures, clip),
        (error) => ({ ...pictures, key: clip.key, error: errorText(error) }),
      );
      recent.remember(clip.key, preview);
      if (preview.key === clip.key) send(preview);
      if (waiting.length > 0 && !isOver()) return void waiting.push(request);
    }
  }
}
