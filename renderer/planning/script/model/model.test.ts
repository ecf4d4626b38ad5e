/*
 * Checks the edits that change who reads a script, from a recast of all of a speaker's sections to
 * adding, deleting and restoring a single one, and the timeline reckoned from the result. Cases
 * start from CAST, with voices and a person, from TRANSCRIBED, with slices of one recording, or
 * from a small script made on the spot. Many results are compared as one-line outlines, so that a
 * lost take or a leftover speaker shows at once. Where takes matter, the result also goes through
 * preserveTakes, with the earlier script as the one on disk.
 */
import { expect, test } from "vitest";
import { preserveTakes } from "../../../../src/shared/narration/recorded-sections.ts";
import type { Script, Speaker } from "../../../../src/shared/workspace/script.ts";
import {
  NARRATED,
  person,
  RECORDED,
  RECORDING,
  script,
  section,
  slice,
  voice,
} from "../../testing/documents.ts";
import { addSection, chooseSpeaker, restoreSection, returnToRecording } from "./edits.ts";
import { recastImpact, recastScript } from "./recast.ts";
import { removeSection } from "./recording.ts";
import type { NewSpeaker, SpeakerChoice } from "./speakers.ts";
import { scriptTimeline } from "./timings.ts";
import { recastQuestion } from "./wording.ts";

/**
 * The id "new" turns up in an outline when a speaker was created. One that was rewritten in place
 * keeps its old id.
 */
const newSpeaker: NewSpeaker = { id: "new", colors: ["#111", "#222"] };
/**
 * Voices are matched by voiceId and not by name, so choosing Ann counts as no change because this
 * id equals the one her speaker has.
 */
const toVoice = (name: string): SpeakerChoice => ({ kind: "voice", voiceId: `id-${name}`, name });
const toPerson = (name: string): SpeakerChoice => ({ kind: "manual", name });
const presenter: Speaker = { id: "presenter", name: "Pat", kind: "transcription" };

/**
 * Section b has a blank text, so it can count as changing but not as speakable. Unused reads
 * nothing and has to be gone after a recast.
 */
const CAST = script(
  [voice("Ann"), voice("Bob"), person("Max"), voice("Unused")],
  [
    section("a", "ann", NARRATED),
    section("b", "ann", { text: " " }),
    section("c", "bob", NARRATED),
    section("d", "max", RECORDED),
  ],
);

/** Speakers as id:name; each section as its speaker, with "+" for audio and "*" for a take. */
const outline = ({ speakers, sections }: Script) =>
  `${speakers.map(({ id, name }) => `${id}:${name}`).join(" ")} | ${sections.map(({ speakerId, audio, take }) => speakerId + (take ? "*" : audio ? "+" : "")).join(" ")}`;

// The columns are the replaced ids, the choice, the outline afterwards, the losses as narrations,
// takes and ids of changing sections with words, and the summary. One replaced speaker is
// rewritten under its own id, while two give way to a new one at the end of the list. When all
// three pass to Bob, c keeps its audio since he read it already, a loses a narration and d a take,
// hence 1, 1 and "a,d". The choice mAX finds Max despite its case, and the script keeps his
// spelling.
test.each<[string[], SpeakerChoice, string, [number, number, string], string]>([
  [
    ["ann"],
    toVoice("Ann"),
    "ann:Ann bob:Bob max:Max | ann+ ann bob+ max*",
    [0, 0, ""],
    "Ann already reads these 2 sections. Nothing changes.",
  ],
  [
    ["ann"],
    toVoice("Zoe"),
    "ann:Zoe bob:Bob max:Max | ann ann bob+ max*",
    [1, 0, "a"],
    "Ann reads 2 sections. After this, Zoe reads them.",
  ],
  [
    ["ann", "bob"],
    toVoice("Zoe"),
    "max:Max new:Zoe | new new new max*",
    [2, 0, "a,c"],
    "Ann and Bob read 3 sections. After this, Zoe reads them.",
  ],
  [
    ["ann", "bob", "max"],
    toVoice("Bob"),
    "bob:Bob | bob bob bob+ bob",
    [1, 1, "a,d"],
    "All 4 sections will be read by Bob, replacing Ann, Bob and Max.",
  ],
  [
    ["max"],
    toPerson("Eve"),
    "ann:Ann bob:Bob max:Eve | ann+ ann bob+ max*",
    [0, 0, "d"],
    "Max reads 1 section. After this, Eve records it.",
  ],
  [
    ["bob"],
    toPerson("mAX"),
    "ann:Ann max:Max | ann+ ann max max*",
    [1, 0, "c"],
    "Bob reads 1 section. After this, mAX records it.",
  ],
])("recasting %j to %j", (fromIds, to, expected, losses, summary) => {
  const recast = recastScript({ script: CAST, fromIds, to, newSpeaker });
  expect(outline(recast)).toBe(expected);
  // Section d loses its spoken text together with its take, and its written text comes back.
  expect(recast.sections[3]!.text).toBe(recast.sections[3]!.take ? "As spoken." : "As written.");
  // toBe compares identity: preserveTakes must hand back the very same object, having found no
  // take to put back.
  expect(preserveTakes({ disk: CAST, incoming: recast })).toBe(recast);

  // The impact is reckoned from the script before the recast, because afterwards the old speakers
  // can no longer be looked up.
  const impact = recastImpact({ script: CAST, fromIds, to });
  expect([impact.narrated, impact.recorded, impact.speakable.join()]).toEqual(losses);
  expect(recastQuestion(CAST, { fromIds, to }, impact).summary).toBe(summary);
});

test("a person's new name leaves them the recording that was attached to their section", () => {
  const attached = script([person("Max")], [section("d", "max", NARRATED)]);
  const renamed = recastScript({ script: attached, fromIds: ["max"], to: toPerson("Eve"), newSpeaker });
  expect(outline(renamed)).toBe("max:Eve | max+");
});

// Unlike a recast, giving one section to another voice leaves its generated audio in place, but a
// take goes when a voice replaces the person. Zoe gets a new id for a, as Ann still reads b, and
// takes over Bob's id for c, his one section.
test.each<[string, SpeakerChoice, string]>([
  ["a", toVoice("Zoe"), "ann:Ann bob:Bob max:Max new:Zoe | new+ ann bob+ max*"],
  ["c", toVoice("Zoe"), "ann:Ann bob:Zoe max:Max | ann+ ann bob+ max*"],
  ["c", toVoice("Ann"), "ann:Ann max:Max | ann+ ann ann+ max*"],
  ["d", toPerson("Eve"), "ann:Ann bob:Bob max:Eve | ann+ ann bob+ max*"],
  ["d", toVoice("Zoe"), "ann:Ann bob:Bob max:Zoe | ann+ ann bob+ max"],
])("giving the section %s to %j", (id, choice, expected) => {
  const changed = chooseSpeaker(CAST, id, choice, newSpeaker);
  expect(outline(changed)).toBe(expected);
  expect(preserveTakes({ disk: CAST, incoming: changed })).toBe(changed);
});

/**
 * Slices b and c touch at 12, while the stretch from 4 to 10 belongs to no section.
 */
const TRANSCRIBED = script(
  [presenter],
  [
    section("a", "presenter", slice(2, 4)),
    section("b", "presenter", slice(10, 12)),
    section("c", "presenter", slice(12, 15)),
  ],
  { recording: RECORDING },
);

test("a section leaves the recording and returns to it as it was, without a take made meanwhile", () => {
  // The length is the slice's, rounded to milliseconds: 3.4567 - 1.2 = 2.2567 gives 2.257.
  // Reattaching reckons it anew and must reach the same number.
  const only = script(
    [presenter],
    [section("a", "presenter", { ...slice(1.2, 3.4567), durationSeconds: 2.257 })],
  );
  const left = chooseSpeaker(only, "a", toPerson("Max"), newSpeaker);
  expect(outline(left)).toBe("new:Max | new");
  // Stands for a take that was saved while the section was away from the recording. preserveTakes
  // must not bring it back.
  const disk = { ...left, sections: [{ ...left.sections[0]!, ...RECORDED }] };
  expect(preserveTakes({ disk, incoming: returnToRecording(disk, "a") })).toEqual(only);
});

test("a new section is read by the speaker above, the first who can read, or a narrator", () => {
  expect(addSection(CAST, "x", "c").sections[3]).toEqual({ id: "x", speakerId: "bob", text: "" });
  // Without a place the section goes to the end, below Max's, yet falls to Ann, the first voice in
  // the list.
  expect(addSection(CAST, "x").sections[4]!.speakerId).toBe("ann");
  expect(outline(addSection(TRANSCRIBED, "x", "a"))).toBe(
    "presenter:Pat narrator:Rachel | presenter narrator presenter presenter",
  );
});

test("a deleted section returns with its speaker to its place in what the script has become", () => {
  // The recast also drops Bob, who reads nothing once c is gone, so restoring c has to bring him
  // back too.
  const left = recastScript({
    script: removeSection({ script: CAST, sectionId: "c" }),
    fromIds: ["max"],
    to: toPerson("Eve"),
    newSpeaker,
  });
  const restored = restoreSection(addSection(left, "x", "b"), CAST, "c");
  // Section c returns right below b, its neighbour in CAST, and so ahead of the x added since. Bob
  // joins the end of the speakers.
  expect(restored.sections.map(({ id }) => id)).toEqual(["a", "b", "c", "x", "d"]);
  expect(restored.speakers.map(({ id }) => id)).toEqual(["ann", "max", "bob"]);
  expect(restoreSection(restored, CAST, "c")).toBe(restored);
  expect(restoreSection(removeSection({ script: CAST, sectionId: "a" }), CAST, "a").sections).toEqual(
    CAST.sections,
  );
});

test("slices lie where they were said, other sections follow, and deleted slices shorten the total", () => {
  // The later slice is deleted first, to show that the cuts are kept in order of their start and
  // not of their removal.
  const cut = ["b", "a"].reduce((now, sectionId) => removeSection({ script: now, sectionId }), TRANSCRIBED);
  expect(cut.recording!.removed).toEqual([
    { start: 2, end: 4 },
    { start: 10, end: 12 },
  ]);
  const { timings, seconds, words } = scriptTimeline({
    ...cut,
    sections: [...cut.sections, section("d", "x"), section("e", "x", NARRATED)],
  });
  // Section c stays at 12 though nothing precedes it now. d has no length and gets 1.2 seconds
  // from its words, while e brings its own 2.
  expect([...timings.values()]).toEqual([
    { start: 12, end: 15, estimated: false },
    { start: 15, end: 16.2, estimated: true },
    { start: 16.2, end: 18.2, estimated: false },
  ]);
  // The last end is 18.2, and two cuts of 2 seconds leave 14.2. Stretches that no section covers
  // still count.
  expect([seconds, words]).toEqual([14.2, 9]);

  // The slice's end at 20 less 4 seconds of cuts makes 16, and 35 more make 51, whichever section
  // comes first.
  const mixed = [section("f", "x", { durationSeconds: 35 }), section("g", "presenter", slice(0, 20))];
  expect([mixed, mixed.toReversed()].map((sections) => scriptTimeline({ ...cut, sections }).seconds)).toEqual(
    [51, 51],
  );
});
