import type { Diagnostic } from "../../src/shared/studio-protocol.ts";
import { api } from "../api.ts";
import { recallText, rememberText } from "../local-storage.ts";
import { toast } from "../shell/kit/index.ts";
import { readContext } from "./presence.ts";
import { requestAssistantMessage } from "./requests.ts";

/** Narration may take minutes, and the person may be on another tab or at another video by then. */
const NOTICE_MS = 20_000;

const place = (slug: string) => `ostrel.film:${slug}`;

/** After new narration: says what of it the film lacks, and offers to have the film fitted. */
export async function offerToFitFilm(slug: string): Promise<void> {
  const problem = await api.studio.outdatedNarration(slug).catch(() => null);
  if (problem) showOutdatedFilm(slug, problem);
  else toast.dismiss(place(slug));
}

/** Says how a film differs from its script, until the person wants to keep just this difference. */
export function showOutdatedFilm(slug: string, { message, request = "" }: Diagnostic): void {
  const id = place(slug);
  if (recallText(id) === request) return;
  const context = readContext({ video: slug, view: "video" });
  toast(message, {
    id,
    duration: NOTICE_MS,
    action: {
      label: "Ask the assistant",
      onClick: () => requestAssistantMessage({ text: request, context }),
    },
    cancel: { label: "Keep", onClick: () => rememberText(id, request) },
  });
}
