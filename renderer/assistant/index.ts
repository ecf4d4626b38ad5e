/** What the page's views use of the assistant, whether or not its chat is there. */
export { referenceDragProps, REFERENCE_MIME, startReferenceDrag, useFileDrop } from "./dragging.ts";
export {
  getComponentPresence,
  getStudioPresence,
  setComponentPresence,
  setStudioPresence,
} from "./presence.ts";
export {
  channel,
  componentRequests,
  composerRequests,
  getActivity,
  planOpenRequests,
  requestAssistantMessage,
  setAssistantBusy,
  subscribeActivity,
  subscribeAssistantMessage,
  takeAssistantMessage,
  useAssistantActivity,
  type AssistantActivity,
  type AssistantRequest,
} from "./requests.ts";
export { ReviewDialog, type ReviewDialogProps } from "./reviews/review-dialog.tsx";
export {
  endStageGeneration,
  START_TIMEOUT_MS,
  startStageGeneration,
  useStageGeneration,
} from "./stage-generation.ts";
