/*
 * Checks the wording of problems and which of them are told at all. The requests to the assistant
 * are tested through its real message slot: a test asks, then takes the message out and compares
 * the text. Taking empties the slot, so each request has to be read before the next one is judged.
 */
import { afterEach, expect, test } from "vitest";
import type { Diagnostic } from "../../../../src/shared/studio-protocol.ts";
import { takeAssistantMessage } from "../../../assistant/index.ts";
import { problemText } from "./describe.ts";
import { askAssistantToFix, askAssistantToFixComponent, askAssistantToFixHang } from "./fix-requests.ts";
import { missingComponentDiagnostics, withMissingComponents } from "./missing-components.ts";

/**
 * The smallest valid diagnostic; a test passes only the fields it is about.
 */
const problem = (more: Partial<Diagnostic> = {}): Diagnostic => ({
  ...{ id: "x", severity: "error", source: "compile", message: "Broken", ...more },
});
const asked = () => takeAssistantMessage()?.text;
// A message that a failed test left behind must not reach the next one.
afterEach(() => void takeAssistantMessage());

test("a problem says where it is", () => {
  const place = { file: "components/A.tsx", line: 3, lineText: "  a = ;  ", clipId: "intro", frame: 0 };
  const problems = [problem(place), problem({ severity: "warning", file: "b.tsx", line: 0 }), problem()];
  expect(problemText(problems)).toBe(
    "Error in components/A.tsx:3, clip intro: Broken\n  a = ;\nWarning in b.tsx: Broken\nError: Broken",
  );
  askAssistantToFix([problem(place)]);
  // Source and frame appear only in the assistant's form. The blank line before "Find" comes from
  // the empty string among the joined lines.
  expect(asked()).toContain(
    "has a problem. Please fix it:\n- Error (compile) in components/A.tsx:3, clip intro, frame 0: Broken\n  Line: a = ;\n\nFind",
  );
});

test("the assistant is asked about the worst of many problems, and about what can be fixed", () => {
  askAssistantToFix([]);
  expect(asked()).toBeUndefined();
  askAssistantToFix(Array.from({ length: 15 }, () => problem()));
  const text = asked()!;
  expect(text).toContain("has 15 problems");
  // Counts the bullets, which stop at 12 although the heading says 15.
  expect(text.match(/^- /gm)).toHaveLength(12);
  askAssistantToFix([problem({ request: "Fit the film." })]);
  // An exact match, because a problem with a request must bring no repair text along.
  expect(asked()).toBe("Fit the film.");

  const ask = (compileError: string | null, runtimeError: string | null) => {
    askAssistantToFixComponent({ componentPath: "components/A.tsx", compileError, runtimeError });
    return asked();
  };
  expect(ask(null, null)).toBeUndefined();
  expect(ask("Odd", "Late")).toContain("has a problem. Please fix it:\n- Odd\n");
  // This text lacks the prefix that the code looks for itself, so it has to be recognised by
  // describeCompilerCrash.
  expect(ask("The service was stopped: spawn", null)).toContain("not a mistake in the file");
  askAssistantToFixHang("components/A.tsx");
  expect(asked()).toContain("after components/A.tsx changed");
});

test("a component outside the workspace is a problem, told once", () => {
  const clips = ["../../../x.tsx", "../../../x.tsx", "new.tsx", "fine.tsx"].map((component, index) => ({
    component,
    clipId: `clip-${index}`,
  }));
  // Two clips share the component that is mapped outside the workspace, "new.tsx" isn't mapped,
  // and "fine.tsx" is in order.
  const missing = (unmappedIsPending: boolean) =>
    missingComponentDiagnostics({
      clips,
      componentMap: { "../../../x.tsx": "C:\\\\x.tsx", "fine.tsx": "components/fine.tsx" },
      file: "videos/demo/video.json",
      unmappedIsPending,
    });
  // While unmapped components may still be pending, only the outside path is left, with the first
  // of its two clips.
  expect(missing(true)).toMatchObject([{ module: "../../../x.tsx", clipId: "clip-0" }]);
  expect(missing(false).map(({ module }) => module)).toEqual(["../../../x.tsx", "new.tsx"]);
  // Its id differs and it has no module, so only the path inside its message can keep the second
  // report out.
  const told = problem({ message: "Can't find ../../../x.tsx" });
  expect(withMissingComponents([told], missing(true))).toEqual([told]);
});
