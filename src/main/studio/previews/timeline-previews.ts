import { allClipPlacementsFromManifest } from "../../../shared/schema/browser.ts";
import type { NodePreview } from "../../../shared/studio-protocol.ts";
import { prepare } from "../../render/index.ts";
import type { Workspace } from "../../workspace/index.ts";
import { assetVersion } from "./asset-version.ts";
import { drawClip, prepareClip, surveyFurther, type DrawnClip } from "./clip-preview.ts";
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

const recent = new RecentPreviews<DrawnClip>();
const waiting: PreviewRequest[] = [];
let isDrawing = false;

/** Has previews of clips made. A later request for the same video takes the place of an earlier one. */
export function requestNodePreviews(request: PreviewRequest): void {
  const older = waiting.findIndex((other) => isSameVideo(other, request));
  if (older >= 0) waiting.splice(older, 1);
  waiting.push(request);
  if (!isDrawing) void drawWaiting();
}

const isSameVideo = (one: PreviewRequest, other: PreviewRequest): boolean =>
  one.workspace === other.workspace && one.slug === other.slug;

async function drawWaiting(): Promise<void> {
  isDrawing = true;
  for (let request = waiting.shift(); request; request = waiting.shift()) {
    // A video that can't be drawn keeps the previews that it has. Its problems are reported elsewhere.
    await answer(request).catch(() => undefined);
  }
  isDrawing = false;
}

async function answer(request: PreviewRequest): Promise<void> {
  const { workspace, slug, formatId, clipIds, send, signal } = request;
  const isOver = () =>
    signal.aborted || workspace.closed || waiting.some((newer) => isSameVideo(newer, request));
  if (isOver()) return;
  const latestAssets = assetVersion(workspace);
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
    if (known) send(known.preview);
  }
  for (const clip of wanted) {
    if (recent.get(clip.key)) continue;
    if (isOver()) return;
    const drawn = await drawClip(clip);
    recent.remember(clip.key, drawn);
    send(drawn.preview);
  }
  // The sounds of long clips come last, and give way to every other request.
  for (const clip of wanted) {
    for (let drawn = recent.get(clip.key); drawn?.survey;) {
      if (isOver()) return;
      drawn = await surveyFurther(clip, drawn.preview, drawn.survey);
      recent.remember(clip.key, drawn);
      if (!drawn.survey) send(drawn.preview);
      if (waiting.length > 0 && !isOver()) return void waiting.push(request);
    }
  }
}
