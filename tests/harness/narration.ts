/**
 * Recording in the whole app.
 *
 *   await using app = await startOstrel({ switches: fakeDevices() });
 *   …                                                     // signed in, with a script that has a manual speaker
 *   const booth = await app.window("narration");
 *   await recordSection(app, booth, "Leaves eat, um, light.");
 *   await saveSection(booth);
 *   await finishNarration(booth);
 */
import { execFileSync } from "node:child_process";
import type { Locator, Page } from "playwright-core";
import { transcript } from "../../renderer/narration/testing/fixtures.ts";
import { ffmpegPath } from "../../src/main/render/ffmpeg/index.ts";
import type { Ostrel } from "./index.ts";

export { fakeDevices } from "../../renderer/narration/testing/fake-devices.ts";

/** How the person works a control. */
export type Press = (control: Locator) => Promise<void>;
const click: Press = (control) => control.click();

const button = (booth: Page, name: string) =>
  booth.getByRole("main").getByRole("button", { name, exact: true, disabled: false });

/** Signs in, makes the video "demo" with a section "s0", "s1"… for each text, and opens its narration window. */
export async function openBooth(app: Ostrel, texts: string[]) {
  await app.signIn();
  const editor = await app.window();
  const root = app.folder("Voice");
  await editor.evaluate(
    async ({ root, texts }) => {
      const { workspace, videos, narration } = window.api;
      await workspace.open(root);
      await videos.create({ title: "Demo", description: "A test" });
      await videos.saveScript("demo", {
        title: "Demo",
        speakers: [{ id: "me", name: "Ada", kind: "manual" }],
        sections: texts.map((text, index) => ({ id: `s${index}`, speakerId: "me", text })),
      });
      await narration.open("demo");
    },
    { root, texts },
  );
  const sections = async () => (await editor.evaluate(() => window.api.videos.getScript("demo"))).sections;
  return { booth: await app.window("narration"), root, sections };
}

/** The next take that is kept is heard as these words, timed as by `transcript`. */
export function hearWords(app: Ostrel, spoken: string): void {
  const { words } = transcript(spoken);
  app.service.script("POST /api/v1/elevenlabs/v1/speech-to-text", () =>
    Response.json({ language_code: "eng", words }),
  );
}

/** Resolves when the recorder's clock shows at least so many seconds. */
export async function recordedFor(booth: Page, seconds: number): Promise<void> {
  await booth.waitForFunction((wanted) => {
    const [, minutes, seconds] =
      /(\d+):(\d+)/.exec(document.querySelector("[role=timer]")?.textContent ?? "") ?? [];
    return Number(minutes) * 60 + Number(seconds) >= wanted;
  }, seconds);
}

/**
 * Records the section on show for as long as the words take, and keeps the take; resolves in the word editor. The
 * service hears `spoken`.
 */
export async function recordSection(app: Ostrel, booth: Page, spoken: string, press = click): Promise<void> {
  hearWords(app, spoken);
  await press(button(booth, "Start recording"));
  await recordedFor(booth, Math.ceil(transcript(spoken).durationSeconds + 0.5));
  await press(button(booth, "Stop recording"));
  await press(button(booth, "Keep this recording"));
  await booth.getByRole("list", { name: "Transcript" }).waitFor();
}

/** Resolves on the next section, or the overview after the last. */
export async function saveSection(booth: Page, press = click): Promise<void> {
  const heading = await booth.getByRole("heading", { level: 2 }).innerText();
  await press(button(booth, "Save and continue"));
  await booth.getByRole("heading", { name: heading, exact: true }).waitFor({ state: "detached" });
}

/** From any screen, with the settings as they are. The window stays open. */
export async function finishNarration(booth: Page, press = click): Promise<void> {
  await press(booth.getByRole("navigation").getByRole("button", { name: "Finish narration" }));
  await press(button(booth, "Finish narration"));
  await booth.getByText("Your narration is ready").waitFor();
}

const decode = (file: string, ...output: string[]) =>
  execFileSync(ffmpegPath(), ["-v", "error", "-i", file, ...output, "-"], { maxBuffer: Infinity });

export const DECODED_RATE = 8000;

export const samplesOf = (file: string) =>
  new Float32Array(Uint8Array.from(decode(file, "-ac", "1", "-ar", `${DECODED_RATE}`, "-f", "f32le")).buffer);

/** One value from 0 to 255 for each frame. */
export const brightnessOf = (file: string) => [
  ...decode(file, "-vf", "format=gray,scale=1:1", "-f", "rawvideo"),
];
