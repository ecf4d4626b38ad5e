import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { HostMessage, StageReply } from "../../../src/shared/stage-protocol.ts";
import { StageHost, type StageContent } from "./stage-host.ts";

const content = {
  snapshot: { modules: [] },
  muted: false,
  loop: true,
  dark: true,
} as unknown as StageContent;
const page = Object.assign(new EventTarget(), { hidden: false });

/** A stage page as the host meets it. */
class Stage {
  heard: HostMessage[] = [];
  #port: MessagePort | undefined;

  readonly frame = {
    postMessage: (_message: unknown, _origin: string, [port]: MessagePort[]) => {
      this.#port = port;
      port!.onmessage = ({ data }) => this.heard.push(data);
    },
  } as unknown as Window;

  async say(...replies: StageReply[]) {
    for (const reply of replies) this.#port!.postMessage(reply);
    await arrival();
  }

  get types() {
    return this.heard.splice(0).map(({ type }) => type);
  }
}
const arrival = async () => {
  for (let turn = 0; turn < 5; turn++) await new Promise(setImmediate);
};

const FRAME: StageReply = { type: "frame", frame: 12, playing: false, durationInFrames: 90 };

const hangs: unknown[] = [];
let host: StageHost;
let stop: () => void;
beforeEach(() => {
  vi.useFakeTimers({ toFake: ["setInterval", "clearInterval", "performance"] });
  vi.stubGlobal("document", page);
  hangs.length = 0;
  host = new StageHost({ onError: () => {}, onHang: (module) => hangs.push(module ?? "unknown") });
  host.show(content);
  stop = host.start();
});
afterEach(() => {
  stop();
  vi.restoreAllMocks();
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test("a stage is told nothing before it is ready, then everything, then what changes", async () => {
  const stage = new Stage();
  host.connect(stage.frame);
  host.playback.seek(30);
  host.show({ ...content, muted: true });
  await arrival();
  expect(stage.types).toEqual([]);
  await stage.say({ type: "ready" });
  expect(stage.heard[0]).toMatchObject({ type: "load", frame: 0 });
  expect(stage.heard[1]).toEqual({ type: "setMuted", muted: true });
  expect(stage.types).toEqual(["load", "setMuted", "setLoop", "setTheme"]);

  host.show({ ...content, muted: true, loop: false });
  await arrival();
  expect(stage.heard.splice(0)).toEqual([{ type: "setLoop", loop: false }]);
});

test("the playhead follows the person, however far the stage is behind", async () => {
  const stage = new Stage();
  host.connect(stage.frame);
  const at = (frame: number) => ({ type: "frame", frame, playing: true, durationInFrames: 90 }) as const;
  const frames: number[] = [];
  await stage.say({ type: "ready" }, at(0));
  host.playback.subscribe(() => frames.push(host.playback.state.frame));
  host.playback.seek(10);
  host.playback.seek(20);
  await stage.say(at(1), at(10), at(20), at(21));
  host.playback.seek(500);
  await stage.say(at(22), at(89), at(0));
  expect(frames).toEqual([10, 20, 21, 500, 89, 0]);
});

test("a stage that falls silent is stopped within three seconds, and started without what changed last or with its next build", async () => {
  const stage = new Stage();
  host.connect(stage.frame);
  await stage.say({ type: "ready" }, FRAME);
  const built = (id: string) => ({
    video: "demo",
    diagnostics: [],
    modules: [{ id, version: "1", code: "" }],
  });
  host.update(built("components/Loop.tsx"));
  vi.advanceTimersByTime(2000);
  expect(hangs).toEqual([]);
  vi.advanceTimersByTime(1000);
  expect(hangs).toEqual(["components/Loop.tsx"]);
  expect(host.state.hang).toEqual({ module: "components/Loop.tsx" });

  host.restart("components/Loop.tsx");
  const next = new Stage();
  host.connect(next.frame);
  await next.say({ type: "ready" });
  expect(next.heard[0]).toMatchObject({ frame: 12, disabledModules: ["components/Loop.tsx"] });
  host.update(built("components/Loop.tsx"));
  host.restart();
  host.connect(stage.frame);
  await stage.say({ type: "ready" }, FRAME);
  expect(stage.heard.findLast(({ type }) => type === "load")).toMatchObject({ disabledModules: [] });

  vi.advanceTimersByTime(3000);
  host.update(built("components/Other.tsx"));
  expect(host.state.hang).not.toBeNull();
  host.update(built("components/Loop.tsx"));
  expect(host.state.hang).toBeNull();
});

test.each<[string, () => Promise<void> | void, number]>([
  ["a page that takes long to load", () => host.connect(new Stage().frame), 10_400],
  ["a page that takes long to run its components for the first time", () => started(), 10_400],
  [
    "a window that was hidden",
    async () => {
      await started(FRAME);
      page.hidden = true;
      vi.advanceTimersByTime(60_000);
      page.hidden = false;
      page.dispatchEvent(new Event("visibilitychange"));
    },
    2400,
  ],
  [
    "a computer that slept",
    async () => {
      await started(FRAME);
      const now = performance.now.bind(performance);
      vi.spyOn(performance, "now").mockImplementation(() => now() + 3_600_000);
    },
    2900,
  ],
])("%s is no hang", async (_, happens, silentFor) => {
  await happens();
  vi.advanceTimersByTime(silentFor);
  expect(hangs).toEqual([]);
});

async function started(...replies: StageReply[]) {
  const stage = new Stage();
  host.connect(stage.frame);
  await stage.say({ type: "ready" }, ...replies);
}
