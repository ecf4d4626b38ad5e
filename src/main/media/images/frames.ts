import { errorText } from "../../../shared/base/errors.ts";
import { hashString } from "../../../shared/base/hash.ts";
import { JoinedTasks } from "../../../shared/base/joined-tasks.ts";
import type { Scene, SceneFrame } from "../../../shared/workspace/storyboard.ts";
import { gatewayProvider, runPaid } from "../../service/index.ts";
import { MEDIA_FOLDERS, type Workspace } from "../../workspace/index.ts";
import { primaryFormat } from "../art-direction.ts";
import { removeReplaced, safeId, writeGenerated } from "../generated-files.ts";
import { sceneOn } from "../places.ts";
import { buildFramePrompt, withLegend, withoutLegend, type Role } from "./frame-prompt.ts";
import { readFrame, styleReferences } from "./references.ts";
import { renderImage } from "./render-image.ts";

const FRAMES_FOLDER = `${MEDIA_FOLDERS.image}/storyboards`;
const MOST_ATTACHED = 4;
/** Stands in a plan's place: the prompt is a person's own and holds for every plan. */
const TYPED = "typed";
const PROMPT_MODEL = "google/gemini-3.5-flash";

interface FrameRequest {
  workspace: Workspace;
  slug: string;
  sceneId: string;
  /** In place of the scene's own prompt; an empty one asks for a new one. */
  prompt?: string;
  /** A change to make to the prompt. */
  note?: string;
}

/** A page that was loaded anew may ask for what is still being drawn, and that isn't paid for twice. */
const drawing = new JoinedTasks<SceneFrame>();

/** Draws one scene's frame. Returns what that has changed in the scene. */
export async function generateStoryboardFrame(request: FrameRequest): Promise<SceneFrame> {
  const { frame, replaced } = await runPaid(request.workspace, () => makeFrame(request));
  removeReplaced(request.workspace, replaced, [FRAMES_FOLDER]);
  return frame;
}

/** Draws a scene's frame and records it in the storyboard, whatever becomes of the page that has asked for it. */
async function makeFrame(request: FrameRequest): Promise<{ frame: SceneFrame; replaced?: string }> {
  const { workspace, slug, sceneId, prompt, note } = request;
  const planned = sceneOn(workspace.getStoryboard(slug), sceneId);
  const frame = await drawing.run(JSON.stringify([workspace.root, slug, planned, prompt, note]), () =>
    drawFrame(request),
  );
  const board = workspace.getStoryboard(slug);
  const scene = sceneOn(board, sceneId);
  const scenes = board.scenes.map((one) => (one === scene ? { ...scene, ...frame } : one));
  workspace.saveStoryboard(slug, { ...board, scenes });
  return { frame, replaced: scene.image };
}

export interface FrameBatch {
  generated: { id: string; title: string; image: string }[];
  failed: { id: string; error: string }[];
  skipped: string[];
}

/**
 * Draws the frames of the given scenes, or else of all that have none. Each is saved before the next begins, which
 * takes it as the frame before.
 */
export async function generateStoryboardFrames({
  workspace,
  slug,
  sceneIds = [],
  note,
  onScene,
}: {
  workspace: Workspace;
  slug: string;
  sceneIds?: readonly string[];
  note?: string;
  onScene?: (scene: { id: string; image: string }) => unknown;
}): Promise<FrameBatch> {
  const { scenes } = workspace.getStoryboard(slug);
  const wanted = new Set(sceneIds.map((id) => id.trim()).filter(Boolean));
  const isTarget = (scene: Scene) => (wanted.size > 0 ? wanted.has(scene.id) : !scene.image);
  const unknown = [...wanted].filter((id) => !scenes.some((scene) => scene.id === id));
  const batch: FrameBatch = {
    generated: [],
    failed: unknown.map((id) => ({ id, error: "No scene with that id." })),
    skipped: scenes.filter((scene) => !isTarget(scene)).map(({ id }) => id),
  };
  for (const { id, title } of scenes.filter(isTarget)) {
    try {
      const { frame, replaced } = await runPaid(workspace, () =>
        makeFrame({ workspace, slug, sceneId: id, note }),
      );
      await onScene?.({ id, image: frame.image });
      batch.generated.push({ id, title, image: frame.image });
      removeReplaced(workspace, replaced, [FRAMES_FOLDER]);
    } catch (error) {
      batch.failed.push({ id, error: errorText(error) || "The frame could not be generated." });
    }
  }
  return batch;
}

async function drawFrame({ workspace, slug, sceneId, prompt, note }: FrameRequest): Promise<SceneFrame> {
  const board = workspace.getStoryboard(slug);
  const scene = sceneOn(board, sceneId);
  const place = board.scenes.indexOf(scene);
  const [before, after] = [board.scenes[place - 1], board.scenes[place + 1]];
  const brief = workspace.getBrief(slug);
  const { sections } = workspace.getScript(slug);
  const narration = scene.sectionIds
    .flatMap((id) => sections.find((section) => section.id === id)?.text ?? [])
    .join(" ");
  const { width, height, aspectRatio } = primaryFormat(workspace, slug);

  const candidates: [Role, Uint8Array | null][] = [
    ["before", await readFrame(workspace, before?.image)],
    ["after", await readFrame(workspace, after?.image)],
    ["current", await readFrame(workspace, scene.image)],
    ...(await styleReferences(workspace, slug)).map((bytes): [Role, Uint8Array] => ["style", bytes]),
  ];
  const pictures = candidates.filter(([, bytes]) => bytes).slice(0, MOST_ATTACHED);
  const attached = pictures.map(([role]) => role);

  const context = { brief, scene, narration, aspectRatio };
  const plan = hashString(buildFramePrompt({ ...context, attached: [] }));
  const change = note?.trim();
  const isTyped = prompt !== undefined || scene.imagePlan === TYPED;
  // An older prompt tells nothing of its plan. It may hold earlier changes, which a further one shouldn't undo.
  const holds = isTyped || (scene.imagePlan === undefined ? Boolean(change) : scene.imagePlan === plan);
  const own = withoutLegend(prompt ?? (holds ? scene.imagePrompt : undefined) ?? "");
  const base = own || buildFramePrompt({ ...context, before, after, attached });
  const imagePrompt = withLegend(change ? await reviseFramePrompt(base, change) : base, attached);
  const picture = await renderImage({
    text: imagePrompt,
    images: pictures.map(([, bytes]) => bytes!),
    width,
    height,
  });
  if (picture.bytes.length === 0) throw new Error("The image model returned an empty frame. Try again.");
  const image = await writeGenerated(
    workspace,
    `${FRAMES_FOLDER}/${slug}/${safeId(sceneId, "scene")}`,
    picture,
  );
  return { image, imagePrompt, imagePlan: own && isTyped ? TYPED : own || change ? plan : "" };
}

const REVISION_RULES = [
  "You rewrite image prompts for a single storyboard frame of an explainer video.",
  "Keep the art direction, palette, medium, aspect, and the rules about on-screen text.",
  "Apply the requested change. Change one thing at a time when the note is specific.",
  "Return only the revised prompt. No title, no commentary.",
].join(" ");

/** Never fails: without a revision the note is added to the prompt. */
async function reviseFramePrompt(prompt: string, note: string): Promise<string> {
  const noted = `${prompt}\n\nChange: ${note}`;
  try {
    const [gateway, { generateText }] = await Promise.all([gatewayProvider(), import("ai")]);
    const { text } = await generateText({
      model: gateway(PROMPT_MODEL),
      system: REVISION_RULES,
      prompt: `Current prompt:\n${prompt}\n\nChange to apply:\n${note}`,
    });
    return text.trim() || noted;
  } catch {
    return noted;
  }
}
