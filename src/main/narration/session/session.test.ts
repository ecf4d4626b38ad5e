/*
 * Exercises the stored session through a Booth, a workspace that each test creates and disposes of
 * with `using`. Most tests plant or record a session, call the functions under test, then read the
 * file or the folder back to see what was kept. The last one covers exclusive, which decides
 * whether two jobs on a video may overlap.
 */
import fs from "node:fs";
import { expect, test, vi } from "vitest";
import { hasLinks } from "../../../../tests/system.ts";
import { CLEANUP_DEFAULTS } from "../../../shared/narration/cleanup.ts";
import { beginTake } from "../takes/open-takes.ts";
import { discardTake } from "../takes/discard.ts";
import { Booth, tones } from "../testing/booth.ts";
import { exclusive, WHOLE_VIDEO } from "./jobs.ts";
import { detachTake, saveEdits, setOptions, writeSession } from "./session.ts";
import { snapshot } from "./snapshot.ts";

const SESSION = "videos/demo/narration/session.json";

/** Writes a session as a stranger may have, with a take for each id. */
function plant(booth: Booth, ids: string[], version = 1): void {
  // Has little more than the three texts that isEntry asks for: scriptText and the take's id and
  // audio. The entry "broken" has no take, so readSession drops it.
  const entry = { status: "recorded", scriptText: "", take: { id: "t1", audio: "t1.wav" } };
  const sections = { ...Object.fromEntries(ids.map((id) => [id, entry])), broken: { take: null } };
  booth.workspace.writeText(SESSION, JSON.stringify({ version, sections, finishedAt: "then" }));
}

test("a snapshot creates no session, and a file of another version or a torn one reads as empty", () => {
  using booth = new Booth();
  expect(snapshot(...booth.video)).toMatchObject({
    slug: "demo",
    title: "Demo",
    steps: [{ state: "not-recorded" }],
  });
  // With no entry, detachTake returns before it writes. The two calls below throw before anything
  // is written, so no session.json appears.
  detachTake(...booth.video, "one");
  expect(() => saveEdits(...booth.video, "one", {})).toThrow("Record this section first.");
  expect(() => setOptions(booth.workspace, "gone", {})).toThrow("That video no longer exists.");
  expect(fs.existsSync(booth.file(SESSION))).toBe(false);

  const empty = { version: 1, sections: {}, options: { recordVideo: false, combine: false } };
  plant(booth, ["one"], 2);
  expect(booth.session()).toEqual(empty);
  booth.workspace.writeText(SESSION, '{"version": 1, "sec');
  expect(booth.session()).toEqual(empty);
});

test("options and snapshots leave a narration finished, and a section's update doesn't", () => {
  using booth = new Booth();
  plant(booth, ["one"]);
  setOptions(...booth.video, { recordVideo: true, cameraId: "c", micId: "m", cleanup: { loudness: -99 } });
  // Each value meets another rule: "no" isn't a boolean, so recordVideo stays true; null removes
  // cameraId; a cleanup that isn't an object leaves the earlier one; an unknown key is ignored.
  setOptions(...booth.video, { recordVideo: "no", cameraId: null, cleanup: null, other: 1 });
  // This does write, because the planted entry has no speaker and reconciling gives it "me". It
  // saves the whole session, so finishedAt survives, while updateSection strips it.
  snapshot(...booth.video);
  expect(booth.session()).toMatchObject({ finishedAt: "then", sections: { one: { speakerId: "me" } } });
  expect(booth.session().options).toEqual({
    recordVideo: true,
    combine: false,
    micId: "m",
    cleanup: { ...CLEANUP_DEFAULTS, loudness: -23 },
  });
  detachTake(...booth.video, "one");
  expect(booth.entry()?.detached).toBe(true);
  expect(booth.session().finishedAt).toBeUndefined();
});

test("the take of a section that has gone waits until it is back, or is discarded", async () => {
  using booth = new Booth();
  await booth.commit(tones(2));
  const recorded = booth.files("videos/demo/narration");
  const section = booth.section();
  const script = booth.workspace.getScript(booth.slug);

  booth.changeSection("one", null);
  expect(snapshot(...booth.video).steps).toEqual([]);
  expect(booth.files("videos/demo/narration")).toEqual(recorded);
  booth.workspace.saveScript(booth.slug, script);
  // The entry stayed in the session while its section was away, so the same take is done again
  // without a new commit.
  expect(snapshot(...booth.video).steps).toMatchObject([{ state: "done", takeId: section.take!.id }]);

  booth.changeSection("one", null);
  discardTake(...booth.video, "one");
  expect(Object.keys(booth.files("videos/demo/narration"))).toEqual(["session.json"]);
  expect(booth.session().sections).toEqual({});
});

test.runIf(hasLinks)("ids and links of a received workspace lead no deletion or write elsewhere", () => {
  using booth = new Booth(["../../..", "one"]);
  using _quiet = vi.spyOn(console, "error").mockImplementation(() => {});
  booth.workspace.writeText("mine/letters/one.txt", "Dear Ada");
  const before = booth.files();
  plant(booth, ["../../../..", "..", "", "letters"]);
  // Through this link, narration/takes/letters is the user's own folder mine/letters, which
  // discarding the entry "letters" must not delete.
  fs.symlinkSync(booth.file("mine"), booth.file("videos/demo/narration/takes"));

  snapshot(...booth.video);
  discardTake(...booth.video, "letters");
  expect(() => discardTake(...booth.video, "../../..")).toThrow("can't be used in a file's name");
  expect(() => beginTake(...booth.video, "../../..", {})).toThrow("can't be used in a file's name");
  expect(() => beginTake(...booth.video, "one", {})).toThrow("videos/demo/narration/takes is a link.");
  fs.rmSync(booth.file(SESSION));
  // Now session.json itself leads to the letter, so a write that followed the link would replace
  // its text.
  fs.symlinkSync(booth.file("mine/letters/one.txt"), booth.file(SESSION));
  writeSession(...booth.video, booth.session());
  // Files that were added since are allowed, but each earlier one must still be there unchanged.
  expect(booth.files()).toMatchObject(before);
});

test.each([
  ["one", "one", false],
  ["one", "two", true],
  ["one", WHOLE_VIDEO, false],
  [WHOLE_VIDEO, "one", false],
])("while a job of %s runs, may one of %s begin: %s", async (first, second, mayBegin) => {
  using booth = new Booth();
  const gate = Promise.withResolvers<void>();
  // The lock is taken before exclusive first waits, so the second job already meets it without a
  // pause here.
  const running = exclusive(...booth.video, first, () => gate.promise);
  const begin = () => exclusive(...booth.video, second, async () => "ran").catch((error) => error.message);
  expect(await begin()).toBe(
    mayBegin ? "ran" : "That recording is still being processed. Try again in a moment.",
  );
  // The first job fails rather than succeeds, to show that its lock is released either way.
  // Awaiting the rejection lets that happen before the second job tries again.
  gate.reject(new Error("Failed"));
  await expect(running).rejects.toThrow("Failed");
  expect(await begin()).toBe("ran");
});
