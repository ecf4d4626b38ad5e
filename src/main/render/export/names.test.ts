import { expect, test } from "vitest";
import { defaultExportName, describeErrors } from "./names.ts";

test.each([
  ["Launch video", "Launch video-16x9.mp4"],
  ["Café ☕ tour", "Caf tour-16x9.mp4"],
  ["☕", "video-16x9.mp4"],
])("%s is exported as %s", (title, name) =>
  expect(defaultExportName({ title, formatId: "16x9" })).toBe(name),
);

test("names three problems, each once, where they begin", () => {
  const problem = (message: string, frame: number) =>
    ({ kind: "render", module: "A.tsx", clipId: "a", message, frame }) as const;
  const errors = [
    problem("One", 9),
    problem("One", 8),
    problem("Two", 9),
    problem("Three", 10),
    problem("Four", 11),
  ];
  expect(describeErrors([...errors, { kind: "async", message: "Zero" }])).toBe(
    "stage: Zero; A.tsx (clip a, frame 8): One; A.tsx (clip a, frame 9): Two",
  );
});
