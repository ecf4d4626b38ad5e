import { temporaryFolder } from "../../../platform/temporary.ts";
import { frameDimensions } from "../../../shared/media/video-models.ts";
import { findMedia, type Storyboard, type VideoGeneration } from "../../../shared/workspace/storyboard.ts";
import { probeDurationSeconds } from "../../render/ffmpeg/index.ts";
import { accountKey, gatewayProvider } from "../../service/index.ts";
import { existsInside, resolveInside, type Workspace } from "../../workspace/index.ts";
import { primaryFormat } from "../art-direction.ts";
import { readableImageError } from "../readable-error.ts";
import { ClipReceiver } from "./clip-receiver.ts";
import { materialise } from "./materialise.ts";
import { planVideo, type VideoInput, type VideoPlan } from "./plan.ts";
import { hostingAvailable, InputSender } from "./uploads.ts";

interface VideoRequest {
  workspace: Workspace;
  slug: string;
  board: Storyboard;
  assetId: string;
  prompt: string;
  wantedSeconds: number;
}

/** Makes the clip of a generated-video item, and returns it with the record of how it was made. */
export async function makeVideo({
  workspace,
  slug,
  board,
  assetId,
  prompt,
  wantedSeconds,
}: VideoRequest): Promise<{ bytes: Uint8Array[]; ext: "mp4"; generation: VideoGeneration }> {
  accountKey(); // Signed out, the plan would blame missing storage.
  const { root } = workspace;
  const exists = (rel: string) => existsInside(root, rel);
  const motionVideo = findMedia(board, assetId)?.asset.video?.motionVideo;
  const motionSeconds =
    motionVideo && exists(motionVideo) ? await probeDurationSeconds(resolveInside(root, motionVideo)) : null;
  const plan = planVideo({
    board,
    assetId,
    exists,
    wantedSeconds,
    motionSeconds,
    hosting: await hostingAvailable(),
  });

  const { width, height } = primaryFormat(workspace, slug);
  const text = [prompt, ...plan.promptNotes].join("\n\n");
  const bytes = await askModel(root, plan, text, height > width).catch((error) => {
    throw new Error(readableImageError(error).replace(/image generation/i, "Video generation"));
  });
  if (bytes.length === 0) throw new Error("The video model returned an empty clip. Try again.");

  const { model, resolution, duration, mode, inputs, warnings } = plan;
  const made = { model: model.id, resolution: resolution.id, duration, mode, inputs };
  return {
    bytes,
    ext: "mp4",
    generation: { ...made, ...(warnings.length > 0 && { warnings }), at: new Date().toISOString() },
  };
}

/** Returns the clip in pieces; none for an empty one. */
async function askModel(
  root: string,
  plan: VideoPlan,
  text: string,
  portrait: boolean,
): Promise<Uint8Array[]> {
  const receiver = new ClipReceiver();
  const [gateway, ai] = await Promise.all([gatewayProvider(receiver.fetch), import("ai")]);
  using sender = new InputSender(plan.model);
  const send: Send = async (input) => {
    // Gone before the minutes that the model takes, in which the app may quit.
    await using folder = temporaryFolder("video");
    return await sender.send(await materialise(root, input, folder.path));
  };
  try {
    const { video } = await ai.experimental_generateVideo({
      model: gateway.videoModel(plan.model.gatewayId),
      aspectRatio: portrait ? "9:16" : "16:9",
      generateAudio: false,
      maxRetries: 0,
      headers: { "x-qx-video-seconds": String(plan.duration) },
      ...(plan.motion
        ? await motionOptions(plan, text, send)
        : await clipOptions(plan, text, portrait, send)),
    });
    // A clip that came as an address was downloaded by the client.
    return video.uint8Array.length > 0 ? [video.uint8Array] : receiver.pieces;
  } catch (error) {
    if (ai.NoVideoGeneratedError.isInstance(error)) return [];
    throw error;
  }
}

type Send = (input: VideoInput) => Promise<Uint8Array | string>;

/** The motion clip decides the length and size. */
async function motionOptions({ motion, duration, resolution }: VideoPlan, text: string, send: Send) {
  const image = await send(motion!.character);
  const videoUrl = (await send(motion!.video)) as string;
  const characterOrientation = duration > 10 ? "video" : "image";
  return {
    prompt: { image, text },
    providerOptions: { klingai: { videoUrl, characterOrientation, mode: resolution.klingMode ?? "std" } },
  };
}

async function clipOptions(plan: VideoPlan, text: string, portrait: boolean, send: Send) {
  const frameImages = [];
  if (plan.firstFrame)
    frameImages.push({ image: await send(plan.firstFrame), frameType: "first_frame" as const });
  if (plan.lastFrame)
    frameImages.push({ image: await send(plan.lastFrame), frameType: "last_frame" as const });
  const inputReferences = [];
  for (const input of plan.references) {
    inputReferences.push({
      data: await send(input),
      mediaType: input.kind === "video" ? "video/mp4" : "image/jpeg",
    });
  }
  const { width, height } = frameDimensions(plan.resolution, portrait);
  return {
    prompt: text,
    duration: plan.duration,
    resolution: `${width}x${height}` as const,
    ...(frameImages.length > 0 && { frameImages }),
    ...(inputReferences.length > 0 && { inputReferences }),
  };
}
