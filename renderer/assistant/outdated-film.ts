import { api } from "../api.ts";
import { toast } from "../shell/kit/index.ts";
import { readContext } from "./presence.ts";
import { requestAssistantMessage } from "./requests.ts";

/** Narration may take minutes, and the person may be on another tab or at another video by then. */
const NOTICE_MS = 20_000;

/** After new narration: says what of it the film lacks, and offers to have the film fitted. */
export async function offerToFitFilm(slug: string): Promise<void> {
  const id = `film:${slug}`;
  const problem = await api.studio.outdatedNarration(slug).catch(() => null);
  if (!problem) return toast.dismiss(id);
  const context = readContext({ video: slug, view: "video" });
  const onClick = () => requestAssistantMessage({ text: problem.request!, context });
  toast(problem.message, { id, duration: NOTICE_MS, action: { label: "Ask the assistant", onClick } });
}
