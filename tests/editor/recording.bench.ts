/*
 * Measures the narration booth and prints the figures beside their aims; nothing here fails on a
 * slow result. The first section is recorded live for a minute with a made-up camera, and that one
 * take gives the memory while recording, the samples lost and the lag between sound and picture.
 * The second section gets a long take straight through the page's API, to time clicks and
 * playback. The camera must be on before the minute starts, and the lag is read only after the cut
 * section is saved, because it comes from the saved video.
 */
import path from "node:path";
import type { Page } from "playwright-core";
import { frameTimes, percentile } from "../../renderer/testing/frame-times.ts";
import { startOstrel, type Ostrel } from "../harness/index.ts";
import {
  brightnessOf,
  DECODED_RATE,
  fakeDevices,
  hearWords,
  openBooth,
  recordedFor,
  samplesOf,
  saveSection,
} from "../harness/narration.ts";

const button = (booth: Page, name: string) =>
  booth.getByRole("main").getByRole("button", { name, exact: true }).first();
const share = (times: number[], part: number) => percentile(times, part).toFixed(1);

export async function run(): Promise<void> {
  await using app = await startOstrel({ switches: fakeDevices() });
  const { booth, root, sections } = await openBooth(app, ["A minute.", "Twenty minutes."]);
  await turnCameraOn(booth);
  await recordMinute(booth);
  // "slip" stands once among thirty words, so its button is unambiguous and the cut falls in the
  // middle of the take.
  hearWords(app, `${"word ".repeat(14)}slip ${"word ".repeat(14)}end.`);
  await button(booth, "Keep this recording").click();
  await button(booth, "slip").click();
  await saveSection(booth);
  console.log(
    `Sound behind the picture after the cut, second by second, with five pauses (aim: within 67 ms): ${lags(path.join(root, (await sections())[0]!.take!.video!)).join(", ")} ms`,
  );
  await editLongTake(app, booth);
}

/** Megabytes that the page's scripts hold, with their buffers. */
async function memory(booth: Page): Promise<string> {
  const session = await booth.context().newCDPSession(booth);
  // Garbage is collected first, so that the figure shows what is still held. Buffers such as typed
  // arrays lie outside the script heap, hence the second size in the sum.
  await session.send("HeapProfiler.collectGarbage");
  const { usedSize, backingStorageSize } = await session.send("Runtime.getHeapUsage");
  await session.detach();
  return ((usedSize + backingStorageSize) / 1e6).toFixed(1);
}

/** The camera's picture is as bright as the microphone is loud at that moment. */
async function turnCameraOn(booth: Page): Promise<void> {
  // This has to be in place before the switch asks for a camera. A frame is made from a block of
  // sound and takes its timestamp, at most one in 29 ms. Its brightness is 16 + 800 × the peak of
  // the first 220 samples: a peak of 0.25 gives 216. Peaks must stay below 0.3, since a byte wraps
  // round after 255. Blocks are closed even when they give no frame, or the supply of sound could
  // stall.
  await booth.evaluate(`{
    const open = navigator.mediaDevices.getUserMedia.bind(navigator.mediaDevices);
    navigator.mediaDevices.getUserMedia = async ({ audio, video }) => {
      const stream = await open({ audio });
      if (!video) return stream;
      const camera = new MediaStreamTrackGenerator({ kind: "video" });
      let due = 0;
      const film = new TransformStream({
        transform(sound, frames) {
          const { timestamp } = sound;
          const samples = new Float32Array(sound.numberOfFrames);
          sound.copyTo(samples, { planeIndex: 0, format: "f32-planar" });
          sound.close();
          if (timestamp < due) return;
          due = timestamp + 29_000;
          const pixels = new Uint8Array(64 * 36 * 1.5).fill(128).fill(16 + 800 * Math.max(...samples.subarray(0, 220)), 0, 64 * 36);
          frames.enqueue(new VideoFrame(pixels, { format: "I420", codedWidth: 64, codedHeight: 36, timestamp }));
        },
      });
      new MediaStreamTrackProcessor({ track: stream.getAudioTracks()[0] }).readable.pipeThrough(film).pipeTo(camera.writable).catch(() => {});
      return new MediaStream([...stream.getTracks(), camera]);
    };
  }`);
  await booth.getByRole("switch", { name: "Record video" }).click();
  await booth.getByText("Camera on").waitFor();
}

/** One take serves for memory, samples and sync: it has five pauses in its first ten seconds. */
async function recordMinute(booth: Page): Promise<void> {
  // The clock runs from each start or resume to the next pause.
  await booth.evaluate(`for (const name of ["start", "pause", "resume"]) {
    const own = MediaRecorder.prototype[name];
    MediaRecorder.prototype[name] = function (...args) { performance.mark(name); own.apply(this, args); };
  }`);
  await button(booth, "Start recording").click();
  // The pauses come at 2, 4, 6, 8 and 10 s and last at least 130, 260, 390, 520 and 650 ms, so a
  // pause wrongly counted as sound would add up to almost two seconds.
  for (let pause = 1; pause <= 5; pause++) {
    await recordedFor(booth, 2 * pause);
    await button(booth, "Pause").click();
    await booth.waitForTimeout(130 * pause);
    await button(booth, "Resume").click();
  }
  const sizes = [];
  for (const seconds of [15, 30, 45, 60]) {
    await recordedFor(booth, seconds);
    sizes.push(await memory(booth));
  }
  // Stopping sets no mark, so this pause is what ends the last running span.
  await button(booth, "Pause").click();
  await button(booth, "Stop recording").click();
  await button(booth, "Keep this recording").waitFor();
  // Six pauses stand against one start and five resumes, so the sums leave the total running time.
  // With a start at 0, a pause at 2000, a resume at 2130 and a pause at 4130, that is 6130 − 0 −
  // 2130 = 4000 ms.
  const missing = await booth.evaluate(async () => {
    const sum = (name: string) =>
      performance.getEntriesByName(name).reduce((all, mark) => all + mark.startTime, 0);
    const { steps } = await window.api.narration.snapshot("demo");
    return sum("pause") - sum("start") - sum("resume") - steps[0]!.durationSeconds! * 1000;
  });
  console.log(`The page's memory after 15, 30, 45 and 60 s of recording: ${sizes.join(", ")} MB`);
  console.log(
    `The clock less the samples of that minute (aim: within a block, 186 ms): ${missing.toFixed(0)} ms`,
  );
}

/** For each second, the milliseconds by which loudness must be shifted to match brightness best. */
function lags(file: string): number[] {
  const [samples, frames] = [samplesOf(file), brightnessOf(file)];
  const loudness = (seconds: number) => {
    // A shift can point before the start, which counts as 0; past the end the window is empty, and
    // the leading 0 in `Math.max` makes it silent.
    const first = Math.max(0, Math.round(seconds * DECODED_RATE));
    return Math.max(0, ...samples.subarray(first, first + DECODED_RATE / 200));
  };
  // 79 shifts from −195 to 195 ms, in steps of 5.
  const shifts = Array.from({ length: 79 }, (_, index) => 5 * index - 195);
  // An unfinished last second is left out.
  return Array.from({ length: Math.floor(frames.length / 30) }, (_, second) => {
    const shown = frames.slice(second * 30, (second + 1) * 30);
    // Frame 15 of second 3 with a shift of 40 ms is compared with the sound at 3 + 0.5 + 0.04 =
    // 3.54 s. A positive result therefore means that the sound comes late.
    const mismatch = (shift: number) =>
      shown.reduce(
        (sum, brightness, frame) =>
          sum + Math.abs(brightness / 930 - loudness(second + frame / 30 + shift / 1000)),
        0,
      );
    // Only a smaller mismatch replaces the best one, so a second in which all shifts fit equally
    // well gives −195.
    return shifts.reduce((best, shift) => (mismatch(shift) < mismatch(best) ? shift : best));
  });
}

async function editLongTake(app: Ostrel, booth: Page): Promise<void> {
  // One block holds a minute, 480,000 samples at 8000 Hz, and is sent repeatedly, which spares the
  // bench from recording in real time.
  await booth.evaluate(async () => {
    const { narration } = window.api;
    const { takeId } = await narration.beginTake("demo", "s1", { sampleRate: 8000 });
    const minute = Float32Array.from({ length: 60 * 8000 }, (_, index) => Math.sin(index / 9) / 4);
    for (let count = 0; count < 21; count++) await narration.appendTakePcm(takeId, minute);
    await narration.finishTake("demo", takeId);
  });
  // Twelve words, five times in a group, fifty groups: the 3000 words that the booth must show.
  // The "…" between groups isn't counted as a word.
  const sentence = "Every leaf is, um, a small kitchen that cooks light into sugar. ";
  hearWords(app, `${sentence.repeat(5)}… `.repeat(50).trim());
  await button(booth, "Keep this recording").click();
  await booth.getByText("3000 words").waitFor();
  await booth.locator("[data-waveform]").first().waitFor({ state: "attached" });
  console.log(`The page's memory with a take of 20 minutes and 3,000 words: ${await memory(booth)} MB`);

  // Timed inside the page, so that no round trip to the test is included. A frame callback runs
  // before the drawing and the timeout set in it runs later, so the time takes in the work for
  // that frame. The list is a fixed copy, which the clicks can't change.
  const clicks = await booth.evaluate(async () => {
    const times = [];
    for (const word of [...document.querySelectorAll<HTMLElement>("[title='Cut this word']")].slice(0, 30)) {
      await new Promise((resolve) => setTimeout(resolve, 100));
      const start = performance.now();
      word.click();
      await new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)));
      times.push(performance.now() - start);
    }
    return times;
  });
  console.log(
    `From a click on a word to its drawing (aim: 50 ms): half take ${share(clicks, 0.5)} ms, 95 of 100 ${share(clicks, 0.95)} ms`,
  );

  await booth.locator("[aria-label=Player] [aria-label=Play]").click();
  const frames = await frameTimes(booth, () => booth.waitForTimeout(3000));
  console.log(
    `Work for a frame while playing (aim: 10 ms): half take ${share(frames, 0.5)} ms, 95 of 100 ${share(frames, 0.95)} ms`,
  );
}
