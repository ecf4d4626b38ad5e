import { workspacePath } from "../src/shared/clip-audio.ts";
import { recordedAddress } from "./engine/media/source.ts";
import { reportStageError } from "./reports.ts";
import { RENDER_MODE, state } from "./state.ts";

const isOnTheWeb = (address: string): boolean => /^https?:/.test(recordedAddress(address));

/** Why something from the web isn't shown; null for what isn't from there. */
export const describeWebAddress = (address: string): string | null =>
  isOnTheWeb(address)
    ? `${address.slice(0, 200)} is on the web, and a film shows only files of its workspace. Save it in assets, and use it from there.`
    : null;

/** The component whose code holds one of these texts, the first that any does. With its next version, the report goes. */
function componentNaming(...texts: string[]): { module?: string } {
  const components = [...state.loaded.values()];
  for (const text of texts) {
    const found = components.find(({ code }) => code?.includes(text));
    if (found) return { module: found.id };
  }
  return {};
}

/** Says what became of loads that the page's policy has stopped: nothing else tells that their result is missing. */
export function reportBlockedLoads(): void {
  document.addEventListener("securitypolicyviolation", ({ effectiveDirective, blockedURI }) => {
    if (effectiveDirective === "connect-src") {
      const file = workspacePath(recordedAddress(blockedURI)) ?? blockedURI.slice(0, 200);
      const message = `Components can't fetch anything (${file}). Import data like a module: import data from "../assets/data.json".`;
      return reportStageError({ kind: "async", message, ...componentNaming(file, "fetch(") });
    }
    // A film comes out as its preview shows it, in another font. Pictures that it lacks are reported as such.
    const message = !RENDER_MODE && describeWebAddress(blockedURI);
    if (message)
      reportStageError({ kind: "async", message, ...componentNaming(blockedURI, new URL(blockedURI).host) });
  });
}
