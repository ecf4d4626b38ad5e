/** The documents of a workspace's videos: timeline, script, storyboard, brief and references. */
export { getBrief, saveBrief, syncBriefToVideo, writeBriefFile } from "../brief/index.ts";
export { parseBrief, serializeBrief, starterBriefBody, unreadableDetails } from "../brief/text.ts";
export { addReference, attachConcept, listReferences, referencesDir, removeReference } from "./references.ts";
export { getScript, saveScript, withTranscripts } from "./script.ts";
export { isStarter, starterComponents, starterScript, starterVideo } from "../templates/index.ts";
export { getStoryboard, noteReplacedFootage, saveStoryboard } from "./storyboard.ts";
export { saveStudioChangesToManifestFile } from "./studio-save.ts";
export { videoDir, writeUnasked } from "./video-file.ts";
export {
  createVideo,
  getVideo,
  listVideoDetails,
  listVideos,
  loadManifest,
  patchBaseline,
  summarise,
  updateVideoSettings,
  updateVideoUIState,
  videoSlugs,
} from "./videos.ts";
