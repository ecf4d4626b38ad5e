/*
 * Puts a diagnostic into words, briefly for the clipboard and with its source and frame for the
 * assistant. Both forms build the place through the same helpers, so a part that isn't known
 * leaves no stray colon or comma.
 */
import type { Diagnostic } from "../../../../src/shared/studio-protocol.ts";

const severityWord = ({ severity }: Diagnostic) => (severity === "error" ? "Error" : "Warning");

const fileAndLine = ({ file, line }: Diagnostic) => file && (line ? `${file}:${line}` : file);

const within = (places: (string | false | undefined)[]) => {
  // Drops undefined and empty parts. Frame 0 survives, because describe tests it against undefined
  // and hands over the text "frame 0".
  const known = places.filter(Boolean);
  return known.length > 0 ? ` in ${known.join(", ")}` : "";
};

/** For the clipboard. */
export const problemText = (problems: readonly Diagnostic[]): string =>
  problems
    .map((problem) => {
      const { message, clipId, lineText } = problem;
      const where = within([fileAndLine(problem), clipId && `clip ${clipId}`]);
      return `${severityWord(problem)}${where}: ${message}${lineText ? `\n  ${lineText.trim()}` : ""}`;
    })
    .join("\n");

/** For the assistant. */
export function describe(problem: Diagnostic): string {
  const { source, message, clipId, frame, lineText } = problem;
  const where = within([
    fileAndLine(problem),
    clipId && `clip ${clipId}`,
    frame !== undefined && `frame ${frame}`,
  ]);
  const line = lineText ? `\n  Line: ${lineText.trim()}` : "";
  return `- ${severityWord(problem)} (${source})${where}: ${message}${line}`;
}
