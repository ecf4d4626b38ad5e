import { videoPaths } from "../../../shared/workspace/videos.ts";
import { noteReplaced } from "../../assistant/index.ts";
import {
  browseVoices,
  listVoices,
  lookupVoice,
  narrateSection,
  prepareVoice,
  transcribeRecording,
} from "../../narration/index.ts";
import { withoutLinks, Workspace } from "../../workspace/index.ts";
import type { Shell } from "../shell.ts";
import type { ChannelsOf, Handlers } from "./handlers.ts";

export const voiceRequests = ({ workspaces }: Shell): Handlers<ChannelsOf<"voice">> => ({
  "voice:voices": () => listVoices(),
  "voice:browse": (_request, query) => browseVoices(query ?? {}),
  "voice:lookup": (_request, voiceId) => lookupVoice({ voiceId }),
  "voice:prepare": (_request, choice) => prepareVoice(choice),

  "voice:narrateSection": (request, slug, sectionId) =>
    narrateSection(workspaces.requireWorkspace(request), slug, sectionId),

  "voice:transcribeRecording": (request, slug, file) => {
    const workspace = workspaces.requireWorkspace(request);
    const script = withoutLinks(workspace.root, videoPaths(slug).script);
    return transcribeRecording({
      workspace,
      slug,
      file,
      onReplace() {
        // The user may have written it by hand, and has perhaps closed the workspace since.
        if (!workspace.closed) return noteReplaced(workspace, script);
        const reopened = Workspace.open(workspace.root);
        try {
          noteReplaced(reopened, script);
        } finally {
          reopened.close();
        }
      },
    });
  },
});
