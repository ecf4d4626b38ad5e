/*
 * Checks reconcileSession on plain objects, with neither a workspace nor files on disk. The
 * constants describe one section, its take and its stored entry, and the local reconcile helper
 * lays the overrides of a case over them. A table then runs one section at a time and compares
 * both results, the step and the entry to store. The last test puts several sections together,
 * where order, counts and entries without a step matter.
 */
import { expect, test } from "vitest";
import type { NarrationEntry, NarrationSession } from "../../../shared/narration/session.ts";
import { editsHash, EMPTY_EDITS } from "../../../shared/narration/take-edits.ts";
import type { Script, ScriptSection } from "../../../shared/workspace/script.ts";
import { reconcileSession } from "./reconcile.ts";

const RECORDED = "Five words as first written.";
/**
 * The stored speaker differs from every speaker in the script, so a test can tell whether
 * reconciling replaced it. The 9 seconds differ from the 4 in COMMITTED, so a step's duration
 * shows whether it came from the entry or from the section.
 */
const ENTRY: NarrationEntry = {
  sectionId: "one",
  status: "recorded",
  scriptText: RECORDED,
  speakerId: "earlier",
  take: { id: "t1", recordedAt: "then", audio: "t1.wav", durationSeconds: 9 },
  edits: EMPTY_EDITS,
};
const TAKE = { id: "t1", scriptText: RECORDED, recordedAt: "then", video: "one.mp4" };
const FINAL = "assets/audio/demo-one.mp3";
const TIMES = "assets/audio/demo-one.alignment.json";
/**
 * Its text differs from the take's scriptText on purpose: while a section has a take, the step
 * shows the take's words and the entry isn't marked as changed.
 */
const COMMITTED = { text: "As spoken.", audio: FINAL, alignment: TIMES, durationSeconds: 4, take: TAKE };
/**
 * The hash covers both the take's id and its edits, so either a take "t0" or the edits in CUT make
 * it differ and the step is no longer done.
 */
const KEPT = { status: "kept", committedHash: editsHash({ takeId: "t1", edits: EMPTY_EDITS }) } as const;
const CUT = { ...EMPTY_EDITS, removed: [1] };

function reconcile(
  sections: Partial<ScriptSection>[],
  entries: Partial<NarrationEntry>[],
  running: string[] = [],
) {
  const script: Script = {
    title: "",
    speakers: [
      { id: "me", name: "Ada", kind: "manual" },
      { id: "voice", name: "Rachel", voiceId: "v" },
    ],
    sections: sections.map((section) => ({ id: "one", speakerId: "me", text: RECORDED, ...section })),
  };
  const stored = Object.fromEntries(
    entries.map((entry) => [entry.sectionId ?? "one", { ...ENTRY, ...entry }]),
  );
  const session: NarrationSession = { version: 1, options: {}, sections: stored };
  return reconcileSession({
    slug: "demo",
    session,
    script,
    // Only these two files exist, so "gone.mp3" stands for audio that was lost.
    exists: (file) => ["there.mp3", FINAL].includes(file),
    running: new Set(running),
  });
}

// Columns are the name, changes to the section, changes to the entry (null for none), the expected
// step and the expected entry as changes to ENTRY. In "a rewritten text" the step shows "New.",
// yet the estimate of 2 seconds still comes from the five recorded words.
test.each<[string, Partial<ScriptSection>, Partial<NarrationEntry> | null, object, object?]>([
  ["nothing yet", {}, null, { state: "not-recorded", durationSeconds: undefined, mastered: false }],
  ["audio that is gone", { audio: "gone.mp3" }, null, { state: "not-recorded", audio: undefined }],
  [
    "an attached file",
    { audio: "there.mp3", durationSeconds: 3 },
    null,
    { state: "done", mastered: true, durationSeconds: 3 },
  ],
  ["what a voice said before", { audio: "there.mp3", spoken: "x" }, null, { state: "not-recorded" }],
  ["a take over an attached file", { audio: "there.mp3" }, {}, { state: "recorded", durationSeconds: 9 }, {}],
  ["a stranded transcription", {}, { status: "transcribing" }, { state: "recorded" }, {}],
  ["a transcribed take", {}, { status: "editing" }, { state: "needs-review" }, { status: "editing" }],
  ["a rewritten text", { text: "New." }, {}, { text: "New.", estimateSeconds: 2 }, { scriptChanged: true }],
  ["a text that is back", { text: ` ${RECORDED}\n` }, { scriptChanged: true }, { text: RECORDED }, {}],
  [
    "a committed take",
    COMMITTED,
    KEPT,
    { state: "done", text: RECORDED, durationSeconds: 4, video: "one.mp4", mastered: false },
    KEPT,
  ],
  ["a mastered take", { ...COMMITTED, take: { ...TAKE, masteredAt: "now" } }, KEPT, { mastered: true }, KEPT],
  [
    "lost final audio",
    { ...COMMITTED, audio: "gone.mp3" },
    KEPT,
    { state: "needs-review", durationSeconds: 9 },
    KEPT,
  ],
  [
    "a released take and a new text",
    { text: "New." },
    KEPT,
    { state: "needs-review", text: "New." },
    { status: "editing", scriptChanged: true },
  ],
  [
    "cuts made after the take was saved",
    COMMITTED,
    { ...KEPT, edits: CUT },
    { state: "needs-review" },
    { ...KEPT, edits: CUT },
  ],
  ["a newer take than it plays", COMMITTED, {}, { state: "recorded" }, {}],
  [
    "the words of an earlier take",
    { ...COMMITTED, take: { ...TAKE, id: "t0" } },
    KEPT,
    { state: "needs-review" },
    KEPT,
  ],
  [
    "a file attached over its take",
    { ...COMMITTED, audio: "there.mp3" },
    { status: "kept", detached: true },
    { state: "done" },
    { status: "kept", detached: false },
  ],
  [
    "a speaker that was a voice for a moment",
    COMMITTED,
    { ...KEPT, detached: true },
    { state: "done" },
    { ...KEPT, detached: false },
  ],
])("the step and entry of a section with %s", (_, section, entry, step, reconciled) => {
  const { steps, session } = reconcile([section], entry ? [entry] : []);
  expect(steps).toMatchObject([step]);
  // Without a fifth column this expects undefined, so reconciling must not invent an entry.
  expect(session.sections.one).toEqual(reconciled && { ...ENTRY, speakerId: "me", ...reconciled });
  expect(steps[0]!.session).toBe(session.sections.one);
});

test("only manual sections are steps, other entries are detached or stay as they are, and a running job keeps its status", () => {
  // "constructor" has no entry, but a direct lookup on a plain object would find the inherited
  // function, which entryOf prevents.
  const { steps, session } = reconcile(
    [{ id: "voiced", speakerId: "voice" }, { id: "constructor" }, { id: "one" }],
    [{ sectionId: "voiced", ...KEPT }, { status: "transcribing" }, { sectionId: "gone" }],
    ["one"],
  );
  // Index and total count manual sections alone: "voiced" comes first in the script, yet
  // "constructor" has index 0.
  expect(steps).toMatchObject([
    { sectionId: "constructor", index: 0, total: 2, speakerName: "Ada", state: "not-recorded" },
    { sectionId: "one", index: 1, total: 2, session: { status: "transcribing" } },
  ]);
  // The speaker stays "earlier", since an entry whose section isn't manual is only marked as
  // detached.
  expect(session.sections.voiced).toEqual({ ...ENTRY, sectionId: "voiced", ...KEPT, detached: true });
  expect(session.sections.gone).toEqual({ ...ENTRY, sectionId: "gone" });
});
