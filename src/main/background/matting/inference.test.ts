/*
 * Plays the page's part of the matting protocol against real sessions, with no window and no
 * model. The fake `hiddenPages` records each page that is opened, and a page sends its requests
 * straight to `handleMattingIo` with the token from its own URL. The first two tests drive
 * `MattingSession` itself: frame order, answers, time limits and endings. The last two go through
 * `MattingSessions` and judge sharing by which entries of `pages` are closed. `pages` and
 * `readyAtOnce` are shared state, set anew before each test.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { HiddenPage, HiddenPageOptions } from "../../../platform/contract.ts";
import { FRAME_TIMEOUT_MS, handleMattingIo, MattingSession } from "./inference.ts";
import { mattingModel, type ModelFiles } from "./models.ts";
import { MattingSessions } from "./sessions.ts";

/** A matting page that the test plays. */
class Page {
  closed = false;
  crash: (reason: string) => void = () => undefined;
  readonly options: HiddenPageOptions;

  constructor(options: HiddenPageOptions) {
    this.options = options;
  }

  async ask(action: string, body?: BodyInit): Promise<Response> {
    const path = `/matting-io/${new URL(this.options.url).searchParams.get("token")}/${action}`;
    const request = new Request(`qx-stage://app${path}`, { method: body ? "POST" : "GET", body });
    return (await handleMattingIo(request, path))!;
  }

  /**
   * Needs a frame that is queued or still to come, as "next" stays pending without one. Returns
   * the status of the answer, not of the request for the frame.
   */
  async answerNext(action: string, body: BodyInit): Promise<number> {
    const id = (await this.ask("next")).headers.get("x-qx-id");
    return (await this.ask(`${action}/${id}`, body)).status;
  }

  onGone = (listener: (reason: string) => void) => void (this.crash = listener);
  [Symbol.asyncDispose] = async () => void (this.closed = true);
}

let pages: Page[];
/**
 * Read at each opening of a page. While false, the page never reports ready by itself, so the
 * start stays pending.
 */
let readyAtOnce: boolean;
const hiddenPages = {
  async open(options: HiddenPageOptions) {
    const page = new Page(options);
    pages.push(page);
    if (readyAtOnce) void page.ask("ready", '{"provider":"other"}');
    return page as unknown as HiddenPage;
  },
};
const [PORTRAIT, PLATE] = [mattingModel("modnet"), mattingModel("bgmv2")];
const open = () => MattingSession.open(PORTRAIT, import.meta.filename, hiddenPages);
/**
 * Two pixels of three bytes each, so a matching matte has 2 × 1 = 2 floats.
 */
const FRAME = { image: Uint8Array.of(1, 2, 3, 4, 5, 6), width: 2, height: 1 };
/**
 * Turns a rejection into its message. It also handles the rejection from the outset, so work may
 * fail before the test awaits it.
 */
const outcome = (work: Promise<unknown>) => work.catch((error: Error) => error.message);

beforeEach(() => {
  [pages, readyAtOnce] = [[], true];
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
});
afterEach(() => void vi.useRealTimers());

test("frames reach the page in order, and a bad answer fails its frame alone", async () => {
  const session = await open();
  const page = pages[0]!;
  expect([session.provider, page.options.gpu]).toEqual(["wasm", true]);
  expect(await (await page.ask("config")).text()).toBe(
    '{"modelId":"modnet","providers":["webgpu","wasm"],"imageInput":"input","output":"output","mean":[0.5,0.5,0.5],"std":[0.5,0.5,0.5],"mirror":true}',
  );
  // Asked before any frame exists, so the session holds this request and the first `infer` answers
  // it.
  const parked = page.ask("next");
  const first = session.infer({ ...FRAME, plate: new Uint8Array(6).fill(9) });
  const others = Promise.all(Array.from({ length: 4 }, () => outcome(session.infer(FRAME))));
  const handed = await parked;
  expect(["width", "height", "plate"].map((name) => handed.headers.get(`x-qx-${name}`))).toEqual([
    "2",
    "1",
    "1",
  ]);
  expect([...(await handed.bytes())].join("")).toBe("123456999999");
  await page.ask(`result/${handed.headers.get("x-qx-id")}`, Float32Array.of(0.25, 1));
  expect([...(await first)]).toEqual([0.25, 1]);

  // The elements run one after another, each taking the oldest frame. One float is readable but
  // too short for two pixels: 204, and the frame fails. The three bytes of "odd" can't form a
  // 4-byte float: 400. An unknown id is ignored with 204.
  expect([
    await page.answerNext("result", Float32Array.of(1)),
    await page.answerNext("result", "odd"),
    await page.answerNext("error", '{"message":"Out of memory"}'),
    await page.answerNext("error", "no JSON"),
    (await page.ask("result/unknown", Float32Array.of(1))).status,
    (await page.ask("other")).status,
  ]).toEqual([204, 400, 204, 204, 204, 400]);
  expect(await others).toEqual([
    "The matting model returned a matte of the wrong size.",
    "The matting model's answer couldn't be read.",
    "Out of memory",
    "The matting model failed on a frame.",
  ]);

  // Left pending over the close, which has to release it with 204. After that the token is
  // unknown, hence the 404.
  const last = page.ask("next");
  await session.close();
  expect([(await last).status, (await page.ask("config")).status, page.closed]).toEqual([204, 404, true]);
  await expect(session.infer(FRAME)).rejects.toThrow("Cancelled");
});

test.each<[string, (page: Page) => unknown]>([
  ["The matting model stopped responding.", () => vi.advanceTimersByTime(FRAME_TIMEOUT_MS)],
  ["The matting process stopped (It crashed).", (page) => page.crash("It crashed.")],
  ["The matting model couldn't start: No memory", (page) => page.ask("fatal", '{"message":"No memory"}')],
])("%s ends a start, and every frame of an open session", async (message, fail) => {
  const session = await open();
  const slow = Array.from({ length: 3 }, () => outcome(session.infer(FRAME)));
  const frames = [outcome(session.infer(FRAME)), outcome(session.infer(FRAME))];
  // Three rounds of 119,999 ms add up to far more than the limit of 120,000 ms, yet the session
  // stays open, because each round's requests restart the timer.
  for (const _ of slow) {
    vi.advanceTimersByTime(FRAME_TIMEOUT_MS - 1); // It runs anew with each request of the page.
    await pages[0]!.answerNext("error", "{}");
  }
  expect(session.closed).toBe(false);
  await fail(pages[0]!);
  expect(await Promise.all([...frames, outcome(session.infer(FRAME))])).toEqual([message, message, message]);

  readyAtOnce = false;
  const start = outcome(open());
  // Asking for the config doesn't count as ready. Awaiting it also gives the session time to
  // register its `onGone` listener; until then `crash` does nothing.
  await pages[1]!.ask("config");
  await fail(pages[1]!);
  expect(await start).toBe(message);
  expect(pages.map(({ closed }) => closed)).toEqual([true, true]);
});

function openSessions() {
  const sessions = new MattingSessions({ ensureModel: async () => "" } as unknown as ModelFiles, hiddenPages);
  const use = (model = PORTRAIT, task: () => unknown = () => "done", { signal } = new AbortController()) =>
    outcome(sessions.use(model, { signal, onMessage: () => undefined }, async () => task()));
  return { sessions, use, closed: () => pages.map(({ closed }) => closed) };
}

// Pages in order of opening: the shared portrait one, the plate one held by `job`, a second
// portrait one, a third that crashes, and its replacement. That makes the five at the end.
test("a session is shared, and closed under nobody", async () => {
  const { sessions, use, closed } = openSessions();
  await Promise.all([use(), use()]);
  await use(PLATE);
  await expect.poll(closed).toEqual([true, false]);

  const running = Promise.withResolvers<void>();
  const job = use(PLATE, () => running.promise);
  await use(PORTRAIT);
  // Fails inside the plate session that `job` still uses. The page count stays at three and the
  // second page stays open, so one user's error doesn't end the session for the other.
  await use(PLATE, () => Promise.reject(new Error("A still failed")));
  await expect.poll(closed).toEqual([true, false, true]);
  running.resolve();
  await job;
  await use();
  pages.at(-1)!.crash("It crashed.");
  expect(await use()).toBe("done");
  await sessions.close();
  expect(closed()).toEqual(Array(5).fill(true));
});

test("who is cancelled stops waiting for a start, which ends with its last user", async () => {
  readyAtOnce = false;
  const { use, closed } = openSessions();
  const controllers = [new AbortController(), new AbortController()];
  const [first, second] = controllers.map((controller) => use(PORTRAIT, undefined, controller));
  await expect.poll(closed).toEqual([false]);
  controllers[0]!.abort();
  // The first user is released at once, while the page stays open for the second, who still waits
  // for the same start.
  expect([await first, closed()]).toEqual(["Cancelled", [false]]);
  controllers[1]!.abort();
  expect(await second).toBe("Cancelled");
  // Lets the next page start, to show that an abandoned start doesn't block later use: a second
  // page opens.
  readyAtOnce = true;
  expect([await use(), closed()]).toEqual(["done", [true, false]]);
});
