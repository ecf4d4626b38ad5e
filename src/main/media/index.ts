/** Generated pictures, clips and sounds, and the editing and analysis of media files. */
export type { MediaAnalysis } from "./edits/analyze.ts";
export { mediaHooks } from "./edits/jobs.ts";
export { failure } from "./edits/operation-error.ts";
export type { RawRequest } from "./edits/raw/run-raw.ts";
export type { OperationRequest } from "./edits/run-operation.ts";
export { hasGeneratedName } from "./generated-files.ts";
export { modelImage, pictureType, type ModelImage } from "./images/model-image.ts";
export { copyInSrgb, openPicture } from "./images/open-picture.ts";
export { BACKGROUND_TIER_MODELS, renderImage } from "./images/render-image.ts";
export {
  addMediaFiles,
  addMediaItems,
  attachMediaFile,
  attachNarrationFile,
  setVideoSettings,
  syncBriefMedia,
} from "./items/media-plan.ts";
export { soundOrigin } from "./sounds.ts";

export const generateStoryboardFrame = onFirstUse(
  async () => (await import("./images/frames.ts")).generateStoryboardFrame,
);
export const generateStoryboardFrames = onFirstUse(
  async () => (await import("./images/frames.ts")).generateStoryboardFrames,
);
export const generateConceptImage = onFirstUse(
  async () => (await import("./images/stills.ts")).generateConceptImage,
);
export const generateMedia = onFirstUse(async () => (await import("./items/generate.ts")).generateMedia);
export const generateMediaBatch = onFirstUse(
  async () => (await import("./items/generate.ts")).generateMediaBatch,
);

// The validators of these three requests are in `shared/media/edit-requests.ts`.
export const runMediaOperation = onFirstUse(
  async () => (await import("./edits/run-operation.ts")).runMediaOperation,
);
export const analyzeMedia = onFirstUse(async () => (await import("./edits/analyze.ts")).analyzeMedia);
export const runRawFfmpeg = onFirstUse(async () => (await import("./edits/raw/run-raw.ts")).runRawFfmpeg);

/** A module's function that loads the module when it is first called, so that the app's start doesn't wait for it. */
function onFirstUse<Request, Result>(
  load: () => Promise<(request: Request) => Promise<Result>>,
): (request: Request) => Promise<Result> {
  return async (request) => (await load())(request);
}
