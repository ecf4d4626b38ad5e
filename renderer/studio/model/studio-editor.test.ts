import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, test } from "vitest";
import { saveStudioChangesToManifestFile } from "../../../src/main/workspace/documents/studio-save.ts";
import {
  listAllClips,
  parseVideoManifest,
  type Clip,
  type VideoManifest,
} from "../../../src/shared/schema/browser.ts";
import type { StudioChanges, StudioSaveResult } from "../../../src/shared/studio-protocol.ts";
import type { Clock } from "../../clock.ts";
import { StudioEditor } from "./studio-editor.ts";

const folder = mkdtempSync(join(tmpdir(), "ostrel-editor-"));
afterAll(() => rmSync(folder, { recursive: true }));

const clip = (id: string, more: Partial<Clip> = {}) =>
  ({
    id,
    title: id,
    type: "component",
    component: `${id}.tsx`,
    durationInFrames: 30,
    props: {},
    ...more,
  }) as Clip;
const VIDEO = parseVideoManifest({
  schemaVersion: 4,
  slug: "demo",
  title: "Demo",
  formats: [{ id: "1x1", aspectRatio: "1:1", width: 1080, height: 1080 }],
  tracks: [
    { id: "one", clips: [clip("a"), clip("b")] },
    {
      id: "two",
      clips: [clip("s", { type: "scene", tracks: [{ id: "in", clips: [clip("c"), clip("d")] }] })],
    },
  ],
});

/** Time passes only when the test says so. */
class HandClock implements Clock {
  #now = 0;
  #tasks: { at: number; run: () => void }[] = [];

  now = () => this.#now;

  after(milliseconds: number, run: () => void) {
    const task = { at: this.#now + milliseconds, run };
    this.#tasks.push(task);
    return () => void (this.#tasks = this.#tasks.filter((other) => other !== task));
  }

  wait = (milliseconds: number) => new Promise<void>((resolve) => void this.after(milliseconds, resolve));

  async pass(milliseconds: number) {
    const end = this.#now + milliseconds;
    for (;;) {
      await new Promise(setImmediate);
      const next = this.#tasks.toSorted((a, b) => a.at - b.at).find(({ at }) => at <= end);
      if (!next) break;
      this.#tasks = this.#tasks.filter((task) => task !== next);
      this.#now = next.at;
      next.run();
    }
    this.#now = end;
  }
}

/** A `video.json` that others write too, with the way between it and the editor. */
class Video {
  readonly clock = new HandClock();
  readonly path = join(folder, "video.json");
  focusStack: string[] = [];
  saves: StudioChanges[] = [];
  readonly savedMarks = new Set<string>();
  /** How long a message or a compilation takes the next time. */
  delay = () => 1;
  failure: () => string | null = () => null;
  #arrivals = 0;
  #sent = "";
  #isOutdated = false;
  #session = Promise.resolve();
  readonly editor: StudioEditor;

  constructor(manifest = VIDEO) {
    this.write(manifest, { reported: false });
    this.editor = new StudioEditor({
      manifest,
      save: (changes) => this.#save(changes),
      focusStack: () => this.focusStack,
      clock: this.clock,
    });
  }

  get file(): VideoManifest {
    return parseVideoManifest(JSON.parse(readFileSync(this.path, "utf8")));
  }

  write(manifest: VideoManifest, { reported = true } = {}) {
    writeFileSync(this.path, JSON.stringify(manifest));
    if (reported) this.#noticeChange();
    else this.#sent = JSON.stringify(this.file);
  }

  /** Everything arrives in the order in which it was sent. */
  #deliver(): Promise<void> {
    this.#arrivals = Math.max(this.#arrivals, this.clock.now() + this.delay());
    return this.clock.wait(this.#arrivals - this.clock.now());
  }

  async #save(changes: StudioChanges): Promise<StudioSaveResult> {
    this.saves.push(changes);
    await this.clock.wait(this.delay());
    const failure = this.failure();
    const result = failure
      ? { ok: false as const, errors: [failure] }
      : saveStudioChangesToManifestFile({ manifestPath: this.path, ...structuredClone(changes) });
    if (result.ok || result.manifest) {
      this.#isOutdated = true;
      this.#sent = "";
    }
    if (result.ok) {
      this.#noticeChange();
      for (const mark of marks(this.file).filter((one) => one.startsWith("mine"))) this.savedMarks.add(mark);
    }
    await this.#deliver();
    return result;
  }

  /** The studio session: it reads the file a moment after a change, and reports it once it has compiled. */
  #noticeChange() {
    this.clock.after(250, () => {
      this.#session = this.#session.then(async () => {
        const { file } = this;
        this.#isOutdated = false;
        await this.clock.wait(this.delay());
        if (this.#isOutdated || JSON.stringify(file) === this.#sent) return;
        this.#sent = JSON.stringify(file);
        void this.#deliver().then(() => this.editor.diskChanged(file));
      });
    });
  }
}

const ids = (manifest: VideoManifest) => listAllClips(manifest).map(({ id }) => id);
const titles = (manifest: VideoManifest) => listAllClips(manifest).map(({ title }) => title);
const propsOf = (video: StudioEditor | VideoManifest, id: string) =>
  listAllClips(video instanceof StudioEditor ? video.state.manifest : video).find((one) => one.id === id)
    ?.props;

/** Every edit leaves a mark of its own in the props of a clip. */
const marks = (manifest: VideoManifest) =>
  listAllClips(manifest).flatMap(({ props }) => Object.keys(props ?? {}));

/**
 * Somebody edits at random, with slow and failing saves. `also` are further things that may happen. Ends when nothing
 * has moved for long, a failed last save repeated by hand.
 */
async function play(seed: number, also: (video: Video, random: () => number) => ((step: number) => void)[]) {
  const random = randomNumbers(seed);
  const pick = <T>(items: readonly T[]) => items[Math.floor(random() * items.length)]!;
  const video = new Video();
  const { editor, clock } = video;
  video.delay = () => random() ** 4 * 3000;
  video.failure = () => (random() < 0.2 ? "The disk is full." : null);

  const anyClip = () => pick(ids(editor.state.manifest));
  const happenings = [
    (step: number) => void editor.setProps(anyClip(), (props) => ({ ...props, [`mine-${step}`]: true })),
    () => void editor.setDuration(anyClip(), Math.ceil(random() * 60)),
    () => void editor.rename(anyClip(), pick(["x", "y"])),
    () => void editor.duplicate(anyClip()),
    () => {
      const targetTrackId = pick(["one", "two", "in"]);
      editor.previewMove({ sceneId: anyClip(), targetTrackId, startFrame: random() * 200 });
      clock.after(random() * 600, () => editor.endDrag(random() < 0.8));
    },
    () => void editor.saveNow(),
    () => void (video.focusStack = pick([[], ["s"]])),
    ...also(video, random),
  ];
  for (let step = 0; step < 40; step++) {
    pick(happenings)(step);
    await clock.pass(random() ** 3 * 1500);
  }
  await clock.pass(600);
  const last = editor.state.manifest;
  video.failure = () => null;
  await clock.pass(20_000);
  if (editor.state.saveState === "error") await Promise.all([editor.saveNow(), clock.pass(20_000)]);
  expect(editor.state, `seed ${seed}`).toMatchObject({ saveState: "saved", isDragging: false });
  expect(video.file, `seed ${seed}`).toEqual(editor.state.manifest);
  return { video, last };
}

test("whatever is edited and undone ends up in the file, and can be undone to the start", async () => {
  for (let seed = 1; seed <= 100; seed++) {
    const { video, last } = await play(seed, ({ editor }) => [editor.undo, editor.undo, editor.redo]);
    const { editor } = video;
    expect(editor.state.manifest, `seed ${seed}`).toEqual(last);
    while (editor.state.canUndo) editor.undo();
    expect(editor.state.manifest, `seed ${seed}`).toEqual(VIDEO);
  }
});

test("nothing that was ever in the file is lost when others write it too", async () => {
  for (let seed = 1; seed <= 100; seed++) {
    const theirs: string[] = [];
    const { video } = await play(seed, (video, random) => {
      const { editor } = video;
      editor.subscribe(() => {
        const shown = marks(editor.state.manifest);
        expect(shown, `seed ${seed}`).toEqual(expect.arrayContaining([...video.savedMarks]));
      });
      const write = (step: number) => {
        const { file } = video;
        const id = `theirs-${step}`;
        theirs.push(id);
        if (random() < 0.5) file.tracks.push({ id, clips: [clip(id)] });
        else file.tracks[0]!.clips[0]!.props![id] = true;
        video.write(file);
      };
      return [write];
    });
    expect([...ids(video.file), ...marks(video.file)], `seed ${seed}`).toEqual(
      expect.arrayContaining([...theirs, ...video.savedMarks]),
    );
  }
});

test("edits are saved when they pause, and also while they don't", async () => {
  const { editor, clock, saves } = new Video();
  const type = async (n: number, milliseconds: number) => {
    editor.setProps("a", () => ({ n }));
    await clock.pass(milliseconds);
  };
  await type(1, 499);
  await type(2, 499);
  expect(saves).toEqual([]);
  await type(3, 499);
  await type(4, 499);
  expect(saves.map(({ overrides }) => overrides?.a)).toEqual([{ n: 3 }]);
  await type(5, 501);
  expect(saves.map(({ overrides }) => overrides?.a)).toEqual([{ n: 3 }, { n: 5 }]);
});

test("edits that follow each other closely are undone together", async () => {
  const { editor, clock } = new Video();
  const type = async (n: number, milliseconds: number) => {
    editor.setProps("a", () => ({ n }));
    await clock.pass(milliseconds);
  };
  editor.setDuration("a", 10);
  await type(1, 499);
  await type(2, 499);
  await type(3, 501);
  await type(4, 0);
  const steps = [];
  while (editor.state.canUndo) {
    editor.undo();
    steps.push(propsOf(editor, "a"));
  }
  expect(steps).toEqual([{ n: 3 }, {}]);
  editor.redo();
  await type(5, 0); // A step of its own, however soon after the redo.
  editor.undo();
  expect(propsOf(editor, "a")).toEqual({ n: 3 });
  expect(editor.state.canRedo).toBe(true);
});

test("what isn't edited here follows the file, under the edits", () => {
  const { editor } = new Video();
  editor.rename("a", "ours");
  const formats = [{ id: "9x16", aspectRatio: "9:16", width: 1080, height: 1920 }];
  editor.diskChanged({ ...VIDEO, formats });
  expect(editor.state.manifest.formats).toEqual(formats);
  expect(titles(editor.state.manifest)).toContain("ours");
  editor.undo();
  expect(editor.state.manifest).toEqual({ ...VIDEO, formats });

  editor.rename("a", "ours");
  editor.diskChanged({ ...VIDEO, tracks: [{ id: "one", clips: [clip("a", { component: "other.tsx" })] }] });
  expect(titles(editor.state.manifest)).toEqual(["a"]);
});

test("what others change wins, and edits of anything else stay", () => {
  const { editor } = new Video();
  const length = () => listAllClips(editor.state.manifest).find(({ id }) => id === "b")!.durationInFrames;
  const edit = () => {
    editor.setProps("a", () => ({ mine: 1 }));
    editor.setProps("c", () => ({ mine: 2 }));
    editor.setDuration("b", 10);
  };
  edit();
  const [first, ...others] = VIDEO.tracks;
  const theirs = [clip("a", { props: { theirs: 1 } }), first!.clips[1]!];
  editor.diskChanged({ ...VIDEO, title: "Theirs", tracks: [{ ...first!, clips: theirs }, ...others] });
  expect([propsOf(editor, "a"), propsOf(editor, "c"), length()]).toEqual([{ theirs: 1 }, { mine: 2 }, 10]);

  editor.diskChanged(VIDEO);
  edit();
  editor.diskChanged({ ...VIDEO, tracks: [...VIDEO.tracks, { id: "new", clips: [clip("new")] }] });
  expect([propsOf(editor, "a"), propsOf(editor, "c"), length()]).toEqual([{ mine: 1 }, { mine: 2 }, 30]);
  expect(ids(editor.state.manifest)).toContain("new");
  editor.undo();
  expect(propsOf(editor, "a")).toEqual({});
  expect(ids(editor.state.manifest)).toContain("new");
});

test("a copy has the latest props, and ids that are free in the whole video", () => {
  const video = new Video({ ...VIDEO, tracks: [...VIDEO.tracks, { id: "three", clips: [clip("d-2")] }] });
  video.editor.setProps("d", () => ({ n: 1 }));
  video.editor.setDuration("s", 60);
  expect(video.editor.duplicate("d")).toBe("d-3");
  expect(propsOf(video.editor, "d-3")).toEqual({ n: 1 });
});

test.each([
  ["s", ["s"]],
  ["c", []],
])("clip %s is edited on its own level, while %j is stepped into", (id, focusStack) => {
  const video = new Video();
  video.focusStack = focusStack;
  const { editor } = video;
  editor.setDuration("s", 60);
  expect([editor.rename(id, "New"), editor.setDuration(id, 20)]).toEqual([true, true]);
  const edited = listAllClips(editor.state.manifest).find((one) => one.id === id);
  expect(edited).toMatchObject({ title: "New", durationInFrames: 20 });
  expect(editor.duplicate(id)).toBe(`${id}-2`);
  expect([editor.remove(id), editor.rename(id, "Gone"), editor.duplicate(id)]).toEqual([true, false, null]);
  expect(ids(editor.state.manifest)).not.toContain(id);
});

test("the track with the only clips of a scene stays, like its last clip", () => {
  const video = new Video();
  video.focusStack = ["s"];
  const { editor } = video;
  editor.addTrack();
  expect([editor.deleteTrack("in"), editor.deleteTrack("track")]).toEqual([false, true]);
  expect([editor.remove("d"), editor.remove("c")]).toEqual([true, false]);
});

test("a scene is cut to what is left in it, in the same step", () => {
  const video = new Video();
  video.focusStack = ["s"];
  const { editor } = video;
  const length = () => listAllClips(editor.state.manifest).find(({ id }) => id === "s")!.durationInFrames;
  editor.setDuration("c", 10);
  expect(length()).toBe(30);
  editor.remove("d");
  expect(length()).toBe(10);
  editor.undo();
  expect(length()).toBe(30);
});

test("a drag goes on over a change from outside, and is one step", () => {
  const video = new Video();
  const { editor } = video;
  const starts = () => editor.state.manifest.tracks[0]!.clips.map((one) => [one.id, one.gapBeforeFrames]);
  editor.previewMove({ sceneId: "b", targetTrackId: "one", startFrame: 100 });
  editor.diskChanged({ ...VIDEO, tracks: [{ id: "one", clips: [clip("a"), clip("b"), clip("new")] }] });
  const dragged = [["a", 0], ["new", 30], ["b", 10]]; // prettier-ignore
  expect(starts()).toEqual(dragged);
  editor.previewMove({ sceneId: "gone", targetTrackId: "one", startFrame: 0 });
  editor.endDrag(true);
  expect(starts()).toEqual(dragged);
  editor.undo();
  expect(starts().map(([id]) => id)).toEqual(["a", "b", "new"]);
  editor.previewTrimStart({ sceneId: "a", startFrame: 20 });
  expect(editor.state.manifest.tracks[0]!.clips[0]!.durationInFrames).toBe(10);
  editor.endDrag(false);
  expect(editor.state).toMatchObject({ canUndo: false, isDragging: false });
});

test("what waits is sent when the screen goes away, and nothing after the workspace has", async () => {
  const video = new Video();
  const { editor, clock } = video;
  const save = (saving: Promise<void>) => Promise.all([saving, clock.pass(10)]);
  const stop = editor.onSettle(() => void editor.setProps("a", () => ({ dial: 1 })));
  const leaving = editor.leave();
  stop();
  editor.rename("b", "typed"); // A field hands this in as it goes away.
  await save(leaving);
  expect(propsOf(video.file, "a")).toEqual({ dial: 1 });
  expect(titles(video.file)).toContain("typed");

  editor.rename("b", "too late");
  editor.abandon();
  await clock.pass(2000);
  expect(titles(video.file)).toContain("typed");
});

test("a page that closes in the middle of a save sends what the save doesn't have", async () => {
  const video = new Video();
  video.editor.rename("a", "first");
  void video.editor.saveNow();
  video.editor.rename("a", "last");
  video.editor.sendRest();
  await video.clock.pass(10);
  expect(titles(video.file)).toContain("last");
});

/** Numbers from 0 to 1, the same for the same seed. */
function randomNumbers(seed: number): () => number {
  return () => {
    seed = (seed + 0x6d2b79f5) | 0;
    let bits = Math.imul(seed ^ (seed >>> 15), 1 | seed);
    bits = (bits + Math.imul(bits ^ (bits >>> 7), 61 | bits)) ^ bits;
    return ((bits ^ (bits >>> 14)) >>> 0) / 4294967296;
  };
}
