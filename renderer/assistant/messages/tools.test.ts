import { expect, test } from "vitest";
import { linkTitle, toolLink, toolTarget } from "./tools.ts";

test.each([
  ["list_files", { path: "" }, "workspace"],
  ["search_files", { pattern: "leaf", path: "videos" }, "“leaf”"],
  ["move_file", { from: "a.md", to: "b.md" }, "a.md → b.md"],
  ["move_file", { from: "a.md" }, ""],
  ["attach_concept_image", { video: "trip", path: "a.png" }, "trip"],
  ["request_approval", { video: "trip", stage: "storyboard" }, "storyboard"],
  ["generate_concept_image", { video: "trip" }, "trip"],
  ["generate_concept_image", { video: "trip", title: "Dawn" }, "Dawn"],
  ["create_plan", { title: "Build", steps: [{}, {}] }, "“Build” in 2 steps"],
  ["read_procedure", { id: "write-script" }, "write-script"],
  [
    "update_plan",
    {
      steps: [{ id: "s2", status: "completed" }, { id: "s3", status: "in_progress" }, { id: "s4" }, null],
      add_steps: [{}, {}],
    },
    "s2 done, s3 started, 2 added",
  ],
  ["update_plan", { steps: "s", status: "cancelled" }, "plan cancelled"],
  ["read_file", undefined, ""],
  ["read_file", { path: 7 }, ""],
])("the target of %s with %j is %j", (name, input, target) => expect(toolTarget(name, input)).toBe(target));

test.each([
  [
    "write_file",
    { path: "./videos/trip/script.json" },
    { tab: "script", video: "trip" },
    "Open the script tab",
  ],
  ["write_file", { path: "videos/trip/narration/script.json" }],
  ["edit_file", { path: "/assets/notes.md" }, { tab: "assets" }, "Open the assets tab"],
  ["edit_file", { path: "components/colours.ts" }],
  [
    "move_file",
    { from: "components/A.tsx", to: "components/cards/B.jsx" },
    { path: "components/cards/B.jsx" },
    "Open B.jsx in Components",
  ],
  ["generate_media", { video: "" }, { tab: "media", video: undefined }, "Open the media tab"],
  ["update_plan", null, { kind: "plan" }, "Show the plan"],
  ["render_still", {}, { path: "still.png", title: "Frame 0" }, "Open the still"],
  ["read_file", { path: "videos/trip/brief.md" }],
] as [string, unknown, object?, string?][])("the link of %s with %j", (name, input, expected, title) => {
  const link = toolLink(name, input, { path: "still.png", frame: 0 });
  expect(link && [link, linkTitle(link)]).toEqual(
    expected ? [expect.objectContaining(expected), title] : null,
  );
});
