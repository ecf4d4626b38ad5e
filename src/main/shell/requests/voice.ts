import {
  browseVoices,
  listVoices,
  lookupVoice,
  narrateSection,
  prepareVoice,
  transcribeRecording,
} from "../../narration/index.ts";
import type { Shell } from "../shell.ts";
import type { ChannelsOf, Handlers } from "./handlers.ts";

export const voiceRequests = ({ workspaces }: Shell): Handlers<ChannelsOf<"voice">> => ({
  "voice:voices": () => listVoices(),
  "voice:browse": (_request, query) => browseVoices(query ?? {}),
  "voice:lookup": (_request, voiceId) => lookupVoice({ voiceId }),
  "voice:prepare": (_request, choice) => prepareVoice(choice),

  "voice:narrateSection": (request, slug, sectionId) =>
    narrateSection(workspaces.requireWorkspace(request), slug, sectionId),

  "voice:transcribeRecording": (request, slug, file) =>
    transcribeRecording({ workspace: workspaces.requireWorkspace(request), slug, file }),
});
