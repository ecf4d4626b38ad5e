import { errorText } from "../../../shared/base/errors.ts";
import { JoinedTasks } from "../../../shared/base/joined-tasks.ts";
import { slugify } from "../../../shared/workspace/files.ts";
import {
  canGenerate,
  findMedia,
  mediaItems,
  mediaStatus,
  patchMedia,
  videoSources,
  withReplacedFootage,
  type GeneratedBoard,
  type MediaItem,
  type MediaPlace,
  type Scene,
  type Storyboard,
  type VideoGeneration,
} from "../../../shared/workspace/storyboard.ts";
import { composeMusic, generateSoundEffect } from "../../narration/index.ts";
import { runPaid } from "../../service/index.ts";
import { existsInside, MEDIA_FOLDERS, type Workspace } from "../../workspace/index.ts";
import { makeVideo } from "../clips/make-video.ts";
import { orderByDependencies } from "../clips/order.ts";
import { isShown, removeReplaced, safeId, writeGenerated, type GeneratedFile } from "../generated-files.ts";
import { makeImage } from "../images/stills.ts";
import { itemOn } from "../places.ts";
import type { InVideo } from "./media-plan.ts";
import { mediaPrompt } from "./prompt.ts";

/** A page that was loaded anew may ask for what is still being made, and that isn't paid for twice. */
const making = new JoinedTasks<{ path: string; generation?: VideoGeneration }>();

const FALLBACK_CLIP_SECONDS = 6;
const FALLBACK_MUSIC_SECONDS = 60;

interface ItemRequest extends InVideo {
  assetId: string;
  /** A change to make, when generating again. */
  note?: string;
}

/** Generates one item's file, after the clips that it depends on and that have none. Returns the saved storyboard. */
export async function generateMedia(request: ItemRequest): Promise<GeneratedBoard> {
  const { board, previous } = await generateItem(request, [], new Map());
  return { ...board, stillShown: retire(request, previous) };
}

export interface MediaBatch {
  generated: {
    id: string;
    title: string;
    path: string;
    /** The earlier file, while the film still shows that one. */
    stillShown?: string;
  }[];
  failed: { id: string; error: string }[];
}

/** Generates the given items, or else all that lack a file, one after another. One that fails stops no other. */
export async function generateMediaBatch({
  assetIds = [],
  note,
  onItem,
  ...video
}: InVideo & {
  assetIds?: readonly string[];
  note?: string;
  onItem?: (id: string) => unknown;
}): Promise<MediaBatch> {
  const board = video.workspace.getStoryboard(video.slug);
  const chosen = assetIds.filter(Boolean);
  const missing = mediaItems(board).flatMap(({ asset }) =>
    lacksFile(video.workspace, asset) ? asset.id : [],
  );
  const targets = chosen.length > 0 ? chosen : missing;
  let ordered: string[];
  try {
    ordered = orderByDependencies(board, targets);
  } catch (error) {
    return { generated: [], failed: targets.map((id) => ({ id, error: errorText(error) })) };
  }

  const batch: MediaBatch = { generated: [], failed: [] };
  const failures: Failures = new Map();
  for (const id of ordered) {
    try {
      const made = await generateItem({ ...video, assetId: id, note }, [], failures);
      const { title, path } = itemOn(made.board, id).asset;
      await onItem?.(id);
      const stillShown = retire(video, made.previous);
      batch.generated.push({ id, title, path: path!, ...(stillShown && { stillShown }) });
    } catch (error) {
      batch.failed.push({ id, error: errorText(error) });
    }
  }
  return batch;
}

/** By item: a clip that has failed isn't paid for again by each one that builds on it. */
type Failures = Map<string, unknown>;

async function generateItem(request: ItemRequest, chain: readonly string[], failures: Failures) {
  const { assetId } = request;
  if (failures.has(assetId)) throw failures.get(assetId);
  try {
    return await generateFile(request, chain, failures);
  } catch (error) {
    failures.set(assetId, error);
    throw error;
  }
}

/** `chain` lists the items that wait for this one. */
async function generateFile(
  request: ItemRequest,
  chain: readonly string[],
  failures: Failures,
): Promise<MadeFile> {
  const { workspace, slug, assetId } = request;
  if (chain.includes(assetId))
    throw new Error("These clips continue or match each other in a loop. Unlink one of them.");
  const itemNow = (id: string) => findMedia(workspace.getStoryboard(slug), id)?.asset;
  for (const id of videoSources(itemNow(assetId))) {
    if (lacksFile(workspace, itemNow(id)))
      await generateItem({ workspace, slug, assetId: id }, [...chain, assetId], failures);
  }
  return runPaid(workspace, () => makeFile(request));
}

interface MadeFile {
  board: Storyboard;
  /** The file that the new one replaces. */
  previous?: string;
}

async function makeFile({ assetId, note, ...video }: ItemRequest): Promise<MadeFile> {
  const { workspace, slug } = video;
  const planned = workspace.getStoryboard(slug);
  const place = itemOn(planned, assetId);
  const { kind, title } = place.asset;
  if (kind === "component") throw new Error("Components are built on the Video tab.");
  if (!canGenerate(kind)) throw new Error("This item is a file you bring in. Import it instead.");
  const prompt = mediaPrompt({ ...place, brief: workspace.getBrief(slug), note });
  const folder = MEDIA_FOLDERS[kind === "image" ? "image" : kind === "generated-video" ? "video" : "audio"];
  const stem = `${folder}/${slug}/${slugify(title || kind)}-${safeId(assetId, "item")}`;
  const { path, generation } = await making.run(
    JSON.stringify([workspace.root, slug, place.asset, prompt]),
    async () => {
      const { generation, ...content } = await make(video, planned, place, prompt);
      return { path: await writeGenerated(workspace, stem, content), generation };
    },
  );

  // Read again, so that edits made meanwhile stay.
  const current = workspace.getStoryboard(slug);
  const replaced = findMedia(current, assetId)?.asset;
  if (!replaced) return { board: current };
  const patch = { path, prompt, generatedAt: new Date().toISOString(), ...(generation && { generation }) };
  const generated = patchMedia(current, assetId, patch);
  const board = withReplacedFootage(generated, { from: replaced.path, to: path });
  workspace.saveStoryboard(slug, board);
  return { board, previous: replaced.path };
}

async function make(
  video: InVideo,
  board: Storyboard,
  { asset, scene }: MediaPlace,
  prompt: string,
): Promise<GeneratedFile & { generation?: VideoGeneration }> {
  switch (asset.kind) {
    case "image":
      return makeImage({ ...video, scene, prompt });
    case "generated-video": {
      const wantedSeconds = soundLength(video, scene) ?? FALLBACK_CLIP_SECONDS;
      return makeVideo({ ...video, board, assetId: asset.id, prompt, wantedSeconds });
    }
    case "music": {
      const lengthSeconds = soundLength(video, scene) ?? FALLBACK_MUSIC_SECONDS;
      return { bytes: await composeMusic({ prompt, lengthSeconds }), ext: "mp3" };
    }
    default:
      return { bytes: await generateSoundEffect({ text: prompt }), ext: "mp3" };
  }
}

/** Seconds of a scene's narration, or of the whole video's; a video without any has its brief's target. */
function soundLength({ workspace, slug }: InVideo, scene: Scene | null): number | undefined {
  const sections = workspace
    .getScript(slug)
    .sections.filter(({ id }) => !scene || scene.sectionIds.includes(id));
  const narrated = sections.reduce((sum, { durationSeconds }) => sum + (durationSeconds ?? 0), 0);
  if (narrated > 0) return narrated;
  return scene ? undefined : workspace.getBrief(slug).details.targetLengthSeconds || undefined;
}

const lacksFile = ({ root }: Workspace, item: MediaItem | undefined): boolean =>
  item !== undefined && mediaStatus(item, (rel) => existsInside(root, rel)) === "generate";

/**
 * Deletes a file that another has replaced, and returns it if the film still shows it. Only what lies in the video's own
 * folders was generated; imported files lie above them.
 */
function retire({ workspace, slug }: InVideo, previous: string | undefined): string | undefined {
  removeReplaced(
    workspace,
    previous,
    Object.values(MEDIA_FOLDERS).map((folder) => `${folder}/${slug}`),
  );
  return previous && isShown(workspace, slug, previous) ? previous : undefined;
}
