/** Generated pictures, clips and sounds, and the editing and analysis of media files. */
export { modelImage, type ModelImage } from "./images/model-image.ts";
export {
  generateStoryboardFrame,
  generateStoryboardFrames,
  removeReplacedFrames,
  type FrameBatch,
} from "./images/frames.ts";
export {
  BACKGROUND_TIER_MODELS,
  IMAGE_TIER_MODELS,
  renderImage,
  type ImageModelSpec,
  type ImageRequest,
  type RenderedImage,
} from "./images/render-image.ts";
export { generateConceptImage } from "./images/stills.ts";
export { generateMedia, generateMediaBatch, type MediaBatch } from "./items/generate.ts";
export {
  addMediaFiles,
  addMediaItems,
  attachMediaFile,
  attachNarrationFile,
  setVideoSettings,
  syncBriefMedia,
} from "./items/media-plan.ts";

// The validators of these three requests are in `shared/media/edit-requests.ts`.
export { analyzeMedia, type AnalysisRequest, type MediaAnalysis } from "./edits/analyze.ts";
export { runRawFfmpeg, type RawRequest } from "./edits/raw/run-raw.ts";
export { runMediaOperation, type OperationRequest, type OperationResult } from "./edits/run-operation.ts";
export { mediaHooks } from "./edits/jobs.ts";
export { failure, OperationError } from "./edits/operation-error.ts";
