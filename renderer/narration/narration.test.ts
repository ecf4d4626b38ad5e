/*
 * Exercises the narration's state, the take review and the finish screen against a mocked bridge,
 * without rendering anything. `setUp` builds a `Narration` whose snapshots come from a list of
 * steps that a test can swap, and returns helpers that open a review or list what was saved. Time
 * is faked, so a test moves the clock itself to make autosaves due. The cases cover which screen
 * is shown, when edits are sent or dropped, and which clean-up preset is stored.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { CLEANUP_DEFAULTS } from "../../src/shared/narration/cleanup.ts";
import type { NarrationStep } from "../../src/shared/narration/session.ts";
import { editsHash, storedEdits } from "../../src/shared/narration/take-edits.ts";
import { SYSTEM_CLOCK } from "../clock.ts";
import { Finish } from "./finish/finish.ts";
import { Narration, type NarrationBridge } from "./narration.ts";
import { TakeReview } from "./review/take-review.ts";
import { snapshot, step, transcript } from "./testing/fixtures.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/**
 * Promise callbacks run too, so `wait()` without a time lets pending requests settle while the
 * clock stands still.
 */
const wait = (milliseconds = 0) => vi.advanceTimersByTimeAsync(milliseconds);

async function setUp(steps: NarrationStep[], sectionId?: string) {
  // The snapshot mock reads `steps` at each call, which is how `change` reaches the next refresh.
  const bridge = {
    snapshot: vi.fn(async () => snapshot(steps)),
    saveEdits: vi.fn<NarrationBridge["saveEdits"]>(async () => {}),
    setOptions: vi.fn<NarrationBridge["setOptions"]>(async () => {}),
    commitTake: vi.fn(async () => {}),
    discardTake: vi.fn(async () => {}),
    onChanged: () => () => {},
    onProgress: () => () => {},
    onFocusSection: vi.fn<NarrationBridge["onFocusSection"]>(() => () => {}),
    cleanupPresets: vi.fn(async () => ({ saved: [], defaultId: "podcast" })),
  };
  const onError = vi.fn();
  const context = {
    slug: "trip",
    bridge: bridge as unknown as NarrationBridge,
    clock: SYSTEM_CLOCK,
    onError,
  };
  const narration = new Narration(context, sectionId);
  // Counts as the first snapshot request in tests that count them.
  await narration.refresh();
  return {
    ...{ narration, bridge, onError },
    // Each call makes a new review on the same narration, so reviews of one take share its
    // autosave. The first step needs a session.
    review: () => new TakeReview(narration, steps[0]!.session!, transcript("One two … three four.")),
    saved: () => bridge.saveEdits.mock.calls.map(([, , edits]) => edits.removed),
    change: (next: NarrationStep[]) => ((steps = next), narration.refresh()),
  };
}

// A section that is asked for wins even when it is done; an unknown one gives way to the first
// unfinished section, and with none left the overview opens.
test.each([
  ["a", "not-recorded", { sectionId: "a" }],
  ["gone", "needs-review", { sectionId: "b" }],
  [undefined, "done", { kind: "overview" }],
] as const)("asked for %s, with the second section %s, the window opens on %j", async (id, state, screen) => {
  const { narration } = await setUp([step("a", "done"), step("b", state)], id);
  expect(narration.state.screen).toMatchObject(screen);
});

test("the screen follows its section, and falls back on its place when the section is gone", async () => {
  const sections = (ids: string) => [...ids].map((id) => step(id, "not-recorded"));
  const { narration, change } = await setUp(sections("ab"), "b");
  // First "b" moves from index 1 to 2 and is followed. Once it is gone, "c" stands at index 2 and
  // takes over. In the last list index 2 is empty, so the last section is used.
  for (const [ids, sectionId] of [
    ["nabc", "b"],
    ["nac", "c"],
    ["n", "n"],
  ]) {
    await change(sections(ids!));
    expect(narration.state.screen).toMatchObject({ sectionId });
  }
  // The screen has left "b", so this must change nothing.
  narration.goOnFrom("b");
  expect(narration.state.screen).toMatchObject({ sectionId: "n" });
});

test("a section that was added since the last snapshot is shown when it is asked for", async () => {
  const { narration, bridge } = await setUp([step("a", "not-recorded")]);
  const stop = narration.follow();
  await wait();
  // Has to be in place before the focus event, whose handler requests a snapshot at once when it
  // doesn't know the section.
  bridge.snapshot.mockResolvedValue(snapshot([step("a", "not-recorded"), step("new", "not-recorded")]));
  bridge.onFocusSection.mock.lastCall![0]("new");
  await wait();
  expect(narration.state.screen).toMatchObject({ sectionId: "new", index: 1 });
  stop();
});

test("edits are saved after a moment, on leaving and on closing; a review opened again has the newest", async () => {
  const { narration, bridge, review, saved } = await setUp([step("a", "needs-review")]);
  const first = review();
  first.toggleWords([2], true);
  await wait(399);
  first.toggleWords([0], true);
  await wait(400);
  // One save holds both words. The two snapshots are the one from `setUp` and the one after the
  // save.
  expect([saved(), bridge.snapshot.mock.calls.length]).toEqual([[[0, 2]], 2]);

  // From here no snapshot arrives, so the second review can have the newest edits only from the
  // narration's own autosave.
  bridge.snapshot.mockReturnValue(new Promise(() => {}));
  first.toggleWords([0], false);
  first.close();
  await wait();
  const second = review();
  expect(second.state.edits.removed).toEqual([2]);
  second.toggleWords([3], true);
  // Not awaited, because the refresh after a save would never settle here. The edits must
  // therefore be sent within the call itself.
  void narration.saveNow();
  expect(saved()).toEqual([[0, 2], [2], [2, 3]]);
});

test.each(["discarded", "replaced"])("the edits of a take that was %s are dropped", async (fate) => {
  const section = step("a", "needs-review");
  const { narration, review, saved, change } = await setUp([section]);
  const open = review();
  open.toggleWords([0], true);
  const entry = section.session!;
  // After a discard the mocked snapshot still lists the take, so only the narration's own record
  // of deleted ids stops the save. A replacement shows in the snapshot as another take id.
  if (fate === "discarded") await narration.rerecord(section);
  else await change([{ ...section, session: { ...entry, take: { ...entry.take, id: "new" } } }]);
  open.close();
  await wait(400);
  expect(saved()).toEqual([]);
});

test("a failed autosave is shown once and sent again; no commit follows a failed save, or keeps no word", async () => {
  const { bridge, onError, review, saved } = await setUp([step("a", "needs-review")]);
  bridge.saveEdits.mockRejectedValue(new Error("The disk is full."));
  const open = review();
  for (const index of [0, 1]) {
    open.toggleWords([index], true);
    await wait(400);
  }
  open.close();
  await wait();
  // Two timed saves and the one on closing all fail, yet only one error is shown.
  expect([saved().length, onError.mock.calls.length]).toEqual([3, 1]);
  expect(await open.commit()).toBe(false);
  // Words 0 and 1 are already removed, so this takes away the remaining two.
  open.toggleWords([2, 3], true);
  expect(await open.commit()).toBe(false);
  expect(onError).toHaveBeenLastCalledWith(new Error("Keep at least one word."));
  expect(bridge.commitTake).not.toHaveBeenCalled();
});

test("a take with a moved edge is saved once it is committed; a reset keeps revealed pauses", async () => {
  const section = step("a", "done");
  const { bridge, review } = await setUp([section]);
  const open = review();
  open.setEdge("tail", 0.1234567);
  open.revealPause(0);
  expect([open.isDirty(section), open.state.edges?.tail.seconds]).toEqual([true, 0.123]);
  expect(await open.commit()).toBe(true);
  // Hashes what was really sent, so the review counts as unchanged only if its own edits give the
  // same hash.
  const committedHash = editsHash({
    takeId: "take-a",
    edits: storedEdits(bridge.saveEdits.mock.lastCall![2]),
  });
  expect(open.isDirty({ ...section, session: { ...section.session!, committedHash } })).toBe(false);
  open.reset();
  expect([open.isDirty(section), open.state.pauses.map(({ afterIndex }) => afterIndex)]).toEqual([
    false,
    [0, 1],
  ]);
});

test.each([
  ["nothing is stored", {}, false, ["podcast"]],
  ["settings are stored", { cleanup: CLEANUP_DEFAULTS }, false, []],
  ["a control was changed first", {}, true, ["mine"]],
])("the default preset when %s", async (_case, options, isChanged, stored) => {
  const { narration, bridge } = await setUp([step("a", "done")]);
  const finish = new Finish(narration, options);
  const close = finish.open();
  if (isChanged) finish.changeCleanup({ cleanup: CLEANUP_DEFAULTS, cleanupPreset: "mine" });
  // The change above comes before the presets have loaded, so their default mustn't replace
  // "mine". No time passes here, so a waiting choice has to be sent by the time `close` returns.
  await wait();
  close();
  expect(bridge.setOptions.mock.calls.map(([, { cleanupPreset }]) => cleanupPreset)).toEqual(stored);
});
