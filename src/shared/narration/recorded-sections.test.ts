import { expect, test } from "vitest";
import { lockedChanges, preserveTakes, releaseTake } from "./recorded-sections.ts";
import type { Script, ScriptSection } from "../workspace/script.ts";

const take = { id: "t1", scriptText: "As written", recordedAt: "2025-01-01T00:00:00.000Z" };
const recorded: ScriptSection = {
  id: "a",
  speakerId: "me",
  text: "As said",
  audio: "a.mp3",
  durationSeconds: 2,
  take,
};
const slice = { path: "talk.mp4", start: 1, end: 2 };
const transcribed: ScriptSection = { id: "b", speakerId: "talk", text: "Heard", recording: slice };
const plain: ScriptSection = { id: "c", speakerId: "voice", text: "Plain" };

const script = (...sections: ScriptSection[]): Script => ({
  title: "",
  speakers: [
    { id: "me", name: "Me", kind: "manual" },
    { id: "voice", name: "Voice", kind: "voice" },
  ],
  sections,
});

test.each([
  ["text of a take", [{ ...recorded, text: "New" }, transcribed], ["a was changed"]],
  ["a deleted slice", [recorded], ["b was removed"]],
  ["a moved slice", [recorded, { ...transcribed, recording: { ...slice, end: 3 } }], ["b was changed"]],
  [
    "a slice that the user unlinked",
    [recorded, { ...plain, id: "b", transcribed: { ...slice, text: "Heard", speakerId: "talk" } }],
    [],
  ],
  ["new and plain sections", [transcribed, recorded, { ...plain, id: "new" }], []],
])("%s: %j", (_, sections, changes) => {
  expect(lockedChanges({ before: script(recorded, transcribed, plain), after: script(...sections) })).toEqual(
    changes,
  );
});

test.each([
  ["an older copy gets the take back", recorded, { ...plain, id: "a", speakerId: "me" }, { ...recorded }],
  ["another kind of speaker lets it go", recorded, { ...plain, id: "a" }, { ...plain, id: "a" }],
  [
    "a take that was discarded stays so",
    plain,
    { ...recorded, id: "c" },
    { id: "c", speakerId: "me", text: "Plain" },
  ],
])("%s", (_, onDisk, sent, written) => {
  expect(preserveTakes({ disk: script(onDisk), incoming: script(sent) }).sections).toEqual([written]);
});

test("a script that can be written as it is stays the same object", () => {
  const incoming = script({ ...recorded }, plain);
  expect(preserveTakes({ disk: script(recorded), incoming })).toBe(incoming);
  expect(releaseTake(plain)).toBe(plain);
});
