import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { stableJson } from "../../../../src/shared/base/hash.ts";
import { SyncedRecord, type Merge, type RecordFile } from "./synced-record.ts";

interface List {
  items: string[];
  note?: string;
}
const add = (item: string) => (list: List) => ({ ...list, items: [...list.items, item] });
/** Both sides' notes, and the winner's items. */
const merge: Merge<List> = ({ base, mine, theirs }, winner) => ({
  items: (winner === "mine" ? mine : theirs).items,
  note: [base, mine, theirs].map(({ note }) => note).join(),
});

/** A file that others can change too. Each request takes as long as the next number in `delays` says. */
class FakeFile implements RecordFile<List> {
  path = "list.json";
  content: List = { items: [] };
  writes: List[] = [];
  delays: number[] = [];
  failure: string | undefined;
  record = new SyncedRecord<List>(this);

  async read() {
    const found = structuredClone(this.content);
    await this.#pass();
    return found;
  }
  async write(list: List, base?: List) {
    await this.#pass();
    if (this.failure) throw new Error(this.failure);
    const written = !base || stableJson(base) === stableJson(this.content);
    if (written) {
      this.writes.push(list);
      this.change(this.normal(list));
    }
    const stored = structuredClone(this.content);
    await this.#pass();
    return { written, stored };
  }
  complete(list: List, stored: List) {
    return list.note === "" ? { ...list, note: stored.note } : list;
  }
  /** The watcher reports every change a moment later, the record's own ones too. */
  change(list: List) {
    this.content = structuredClone(list);
    setTimeout(() => void this.record.refresh(), 250);
  }
  normal({ note, ...list }: List) {
    return { ...list, note: note?.trimEnd() };
  }
  #pass() {
    return new Promise((resolve) => setTimeout(resolve, this.delays.shift() ?? 1));
  }
}

async function openFile(content: List = { items: ["a"] }) {
  const file = new FakeFile();
  file.content = content;
  void file.record.refresh();
  await vi.advanceTimersByTimeAsync(1);
  return file;
}
const pass = (milliseconds: number) => vi.advanceTimersByTimeAsync(milliseconds);
const shown = (file: FakeFile) => file.record.state.value;

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test("a burst of edits is saved once, and its echo leaves alone what was typed since", async () => {
  const file = await openFile();
  for (const item of ["b", "c", "d"]) {
    file.record.edit(add(item));
    await pass(400);
  }
  expect(file.writes).toEqual([]);
  await pass(110);
  expect(file.writes).toEqual([{ items: ["a", "b", "c", "d"] }]);

  file.record.replace({ items: [], note: "typing " }, merge);
  const typed = shown(file);
  await pass(300);
  expect(shown(file)).toBe(typed);
  await pass(1000);
  // What reads back in another form is still its own save.
  file.change({ items: [], note: "typing" });
  await pass(1000);
  expect(shown(file)).toBe(typed);
  expect(file.writes).toHaveLength(2);
});

test("edits that never pause are saved every few seconds", async () => {
  const file = await openFile({ items: [] });
  for (let item = 0; item < 35; item++) {
    file.record.edit(add(`${item}`));
    await pass(200);
  }
  expect(file.writes.map(({ items }) => items.length)).toEqual([15, 30]);
});

test("somebody else's change is taken over: parts edited here stay, a whole record is merged", async () => {
  const file = await openFile();
  file.record.edit(add("mine"));
  file.content = { items: ["theirs"] }; // not reported yet when the save is due
  await pass(1000);
  expect(file.writes).toEqual([{ items: ["theirs", "mine"] }]);

  for (const note of ["m", "mine"]) file.record.replace({ items: ["all mine"], note }, merge);
  file.change({ items: ["all theirs"], note: "theirs" });
  await pass(260);
  const merged = { items: ["all theirs"], note: ",mine,theirs" };
  expect(file.record.state).toEqual({ value: merged, overruled: { ...merged, items: ["all mine"] } });
  await pass(1000);
  expect(file.writes.slice(1)).toEqual([merged]);
});

test("an answer that was read before a save doesn't undo it", async () => {
  const file = await openFile();
  file.delays = [200, 1];
  void file.record.refresh();
  file.record.edit(add("b"));
  void file.record.flush();
  await pass(210);
  expect(file.content).toEqual({ items: ["a", "b"] });
  expect(shown(file)).toEqual({ items: ["a", "b"] });
});

test("a failed save keeps the edits for the next one", async () => {
  const file = await openFile();
  file.failure = "The disk is full.";
  file.record.edit(add("b"));
  await pass(1000);
  expect(file.record.state).toEqual({ value: { items: ["a", "b"] }, saveError: "The disk is full." });
  const flushed = expect(file.record.flush()).rejects.toThrow("The disk is full.");
  await pass(10);
  await flushed;

  file.failure = undefined;
  file.record.edit(add("c"));
  await pass(1000);
  expect(file.record.state).toEqual({ value: { items: ["a", "b", "c"] } });
  expect(file.content).toEqual({ items: ["a", "b", "c"] });
});

test("an incomplete record is completed from the file, and on the screen only once that goes", async () => {
  const file = await openFile({ items: [], note: "stored" });
  const typed = { items: ["b"], note: "" };
  file.record.replace(typed, merge);
  await pass(1000);
  expect(file.content).toEqual({ items: ["b"], note: "stored" });
  expect(shown(file)).toBe(typed);
  void file.record.leave();
  expect(shown(file)).toEqual(file.content);
});

test("nothing is saved into a workspace that took the place of this one", async () => {
  const file = await openFile();
  file.record.edit(add("b"));
  file.record.hold(3000);
  await pass(2900);
  file.record.abandon();
  file.record.edit(add("c"));
  const send = vi.fn();
  expect(await file.record.request(send)).toBeUndefined();
  await pass(10_000);
  expect(send).not.toHaveBeenCalled();
  expect(file.writes).toEqual([]);
});

test("at rest the screen shows the file, and nobody's change is lost, in whatever order answers come", async () => {
  for (let seed = 1; seed <= 40; seed++) {
    let state = seed;
    const random = (below: number) => (state = (state * 48271) % 2147483647) % below;
    const file = await openFile({ items: [] });
    file.delays = Array.from({ length: 200 }, () => random(600));
    const expected: string[] = [];
    const addOutside = (item: string) => {
      expected.push(item);
      file.change(add(item)(file.content));
    };
    const addHere = (item: string) => {
      expected.push(item);
      file.record.edit(add(item));
    };
    /** As narration changes the file itself, and as a frame's result is stored when it comes. */
    const work = async (item: string) => {
      const answer = await file.record.request(async () => {
        await new Promise((resolve) => setTimeout(resolve, random(3000)));
        addOutside(`made ${item}`);
      });
      if (answer) addHere(`late ${item}`);
    };
    for (let step = 0; step < 30; step++) {
      const item = `${seed}.${step}`;
      const what = random(8);
      if (what === 0) addOutside(`theirs ${item}`);
      else if (what === 1) void file.record.flush().catch(() => {});
      else if (what === 2) file.failure = file.failure ? undefined : "Busy.";
      else if (what === 3) void file.record.leave();
      else if (what === 4) void work(item);
      else addHere(item);
      await pass(random(700));
    }
    file.failure = undefined;
    file.record.edit((list) => ({ ...list, note: "end" }));
    await pass(20_000);
    expect(shown(file), `seed ${seed}`).toEqual(file.content);
    expect(file.content.items.toSorted(), `seed ${seed}`).toEqual(expected.toSorted());
  }
});

test("a page that goes sends what was typed during a running save", async () => {
  const file = await openFile();
  file.delays = [1, 60_000]; // its answer comes too late
  file.record.edit(add("b"));
  await pass(510);
  file.record.sendRest();
  file.record.edit(add("c"));
  file.record.sendRest();
  await pass(1);
  expect(file.writes).toEqual([{ items: ["a", "b"] }, { items: ["a", "b", "c"] }]);
});
