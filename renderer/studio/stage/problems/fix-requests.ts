/*
 * Writes the messages that ask the assistant to repair a preview, and hands them over through one
 * helper that joins lines. There is a wording for a list of diagnostics, one for a single
 * component's compile or runtime error, and one for a preview that hangs. The text is all the
 * assistant gets from here, so each wording names the file or clip where it is known.
 */
import { describeCompilerCrash } from "../../../../src/shared/component-problems.ts";
import { type Diagnostic } from "../../../../src/shared/studio-protocol.ts";
import { requestAssistantMessage } from "../../../assistant/index.ts";
import { describe } from "./describe.ts";

/** As many problems are described to the assistant; it finds the others itself. */
const MAX_DESCRIBED = 12;

const ask = (...lines: string[]) => requestAssistantMessage({ text: lines.join("\n") });

export function askAssistantToFix(problems: readonly Diagnostic[]): void {
  // A problem with its own request text isn't described as broken; that text goes out as it is,
  // after the repair part.
  const broken = problems.filter(({ request }) => !request);
  // The heading counts all broken problems though the list is cut: 15 of them give "has 15
  // problems" and 12 bullets. With none broken this stays empty, so a lone request is the whole
  // message.
  const repair =
    broken.length > 0
      ? [
          broken.length === 1
            ? "The video preview has a problem. Please fix it:"
            : `The video preview has ${broken.length} problems. Please fix them:`,
          ...broken.slice(0, MAX_DESCRIBED).map(describe),
          "",
          "Find the cause in the component, fix it, then check with get_preview_diagnostics and a render_still of the affected clip.",
        ]
      : [];
  ask(...repair, ...problems.flatMap(({ request }) => request ?? []));
}

export function askAssistantToFixComponent({
  componentPath,
  compileError,
  runtimeError,
}: {
  componentPath: string;
  compileError: string | null;
  runtimeError: string | null;
}): void {
  // The compile error comes first: with "Odd" and "Late" only "Odd" is told. Without either no
  // message is sent.
  const detail = compileError ?? runtimeError;
  if (!detail) return;
  // Only a compile error can count as a crash; a runtime error with the same words goes to the
  // ordinary wording below.
  const isCrash =
    compileError &&
    (describeCompilerCrash(compileError) || compileError.startsWith("The component compiler couldn't start"));
  // The file isn't at fault here, so the assistant is told to check and retry rather than to
  // rewrite it.
  if (isCrash) {
    ask(
      `The preview of ${componentPath} couldn't compile because the component compiler failed to start. That is not a mistake in the file.`,
      "Check the file default-exports a component, then call get_preview_diagnostics. If the same compiler message is still there, call it once more before rewriting the file.",
      "A still or a card that says a component hasn't been compiled means the path in video.json is wrong or the file was not built. Paths are relative to video.json, for example ../../components/Title.tsx.",
    );
    return;
  }
  ask(
    `The preview of ${componentPath} has a problem. Please fix it:`,
    `- ${detail}`,
    "",
    "Find the cause in the component, fix it, then check with get_preview_diagnostics. If a video uses it, render_still of that clip must show the component, not an error card.",
  );
}

/**
 * Without a module the message can't name a culprit, and leaves out that the preview goes on
 * without that component.
 */
export const askAssistantToFixHang = (module: string | undefined): void =>
  ask(
    module
      ? `The video preview stopped responding after ${module} changed. It probably has an infinite loop or very heavy work during render (for example a loop that never ends, state set during render, or work that grows with every frame). Please find and fix the cause, then check with get_preview_diagnostics. The preview is running without that component until it changes.`
      : "The video preview stopped responding. A component probably has an infinite loop or very heavy work during render. Please find and fix the cause, then check with get_preview_diagnostics.",
  );
