import path from "node:path";
import type { Plugin } from "esbuild";
import { ALLOWED_IMPORTS } from "../../shared/studio-protocol.ts";
import { readRegularText } from "../../shared/workspace/regular-file.ts";

const SUPPLIED: ReadonlySet<string> = new Set(ALLOWED_IMPORTS);

/** What `ostrel` gives to components. Somebody who asks another package for one of these wants ours. */
const ENGINE_NAMES: ReadonlySet<string> = new Set([
  "AbsoluteFill",
  "Easing",
  "FrameOffsetProvider",
  "SceneProvider",
  "Sequence",
  "Series",
  "StoryboardProvider",
  "cancelRender",
  "continueRender",
  "delayRender",
  "getPendingDelayLabels",
  "interpolate",
  "isRenderReady",
  "resetDelayRenderState",
  "spring",
  "useAbsoluteFrame",
  "useCurrentFrame",
  "usePlayback",
  "useSceneId",
  "useSequenceDuration",
  "useVideoConfig",
  "waitForRenderReady",
]);

/** Unsaved text that is compiled in place of a file. */
export interface Draft {
  file: string;
  source: string;
}

/**
 * Decides every import that isn't a path: the stage supplies `ALLOWED_IMPORTS` at run time, and no other
 * package gets into a component, wherever one may be installed.
 */
export const importPolicy = (draft?: Draft): Plugin => ({
  name: "ostrel-import-policy",
  setup(build) {
    build.onResolve({ filter: /^[^./]/ }, ({ path: specifier, kind, importer }) => {
      if (kind === "entry-point") return undefined;
      if (SUPPLIED.has(specifier)) return { path: specifier, external: true };
      // On Windows. Whether it leads out of the workspace shows when it is loaded.
      if (path.isAbsolute(specifier)) return undefined;
      return {
        errors: [{ text: refusal(specifier, importer === draft?.file ? draft.source : read(importer)) }],
      };
    });
    // Its classes would all be undefined.
    build.onResolve({ filter: /\.module\.css$/ }, () => ({
      warnings: [
        {
          text: "CSS modules don't work in Ostrel components: the import is the file's text. Use inline styles, or show the text in a <style> element.",
        },
      ],
    }));
  },
});

function refusal(specifier: string, importerSource: string): string {
  const text = `Package "${specifier}" isn't available to Ostrel components. Available: react, ostrel, ostrel/media, ostrel/transitions, and files in this workspace.`;
  const wantsEngine = importedNames(importerSource, specifier).some((name) => ENGINE_NAMES.has(name));
  return wantsEngine
    ? `${text} Ostrel has its own: import useCurrentFrame, interpolate and spring from "ostrel".`
    : text;
}

/** The words between "import" (or "export") and the package's name: names, and harmlessly "as" and "type". */
function importedNames(source: string, specifier: string): string[] {
  const statements = source.matchAll(/\b(?:import|export)\b([^;'"`]*?)\bfrom\s*(["'])(.*?)\2/g);
  return [...statements]
    .filter(([, , , from]) => from === specifier)
    .flatMap(([, names]) => names!.match(/[\w$]+/g) ?? []);
}

function read(file: string): string {
  try {
    return readRegularText(file);
  } catch {
    return "";
  }
}
