/**
 * Finds, line by line, what makes a component draw something else each time: it has to give the same picture
 * for the same frame. The rules only look at text, so they warn and never stop a component.
 */
import path from "node:path";
import type { Diagnostic, ModuleId } from "../../shared/studio-protocol.ts";
import { readRegularText } from "../../shared/workspace/regular-file.ts";

const LINT_RULES: readonly { pattern: RegExp; message: string }[] = [
  {
    pattern: /\b(?:setTimeout|setInterval|requestAnimationFrame)\s*\(/,
    message: "Timers don't survive rendering. Drive motion from useCurrentFrame().",
  },
  {
    pattern: /\b(?:Date\.now|performance\.now)\s*\(|\bnew Date\s*\(\s*\)/,
    message: "Wall-clock time makes frames non-deterministic. Derive values from the frame.",
  },
  {
    pattern: /\bMath\.random\s*\(/,
    message: "Math.random() changes every render. Seed randomness from the frame or props.",
  },
  {
    pattern: /\b(?:transition|animation)\s*:\s*["'`]|@keyframes|\banimate-[a-z]/,
    message:
      "CSS transitions and animations don't render correctly. Use interpolate() or spring() with the frame.",
  },
];

/** As much of a source line as a problem shows. */
export const shownLine = (line: string): string => line.trim().slice(0, 200);

/** The findings in one file that `module` was made from. `source` stands in for what the disk has. */
export function lint(root: string, file: string, module: ModuleId, source?: string): Diagnostic[] {
  let text = source;
  try {
    text ??= readRegularText(path.join(root, file));
  } catch {
    return [];
  }
  return text.split("\n").flatMap((line, index) => {
    const lineText = shownLine(line);
    if (lineText.startsWith("//") || lineText.startsWith("*")) return [];
    return LINT_RULES.filter(({ pattern }) => pattern.test(line)).map(({ message }): Diagnostic => ({
      id: `lint:${file}:${index + 1}:${message.slice(0, 12)}`,
      severity: "warning",
      source: "lint",
      message,
      file,
      line: index + 1,
      lineText,
      module,
    }));
  });
}
