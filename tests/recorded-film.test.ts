import fs from "node:fs";
import path from "node:path";
import { expect, test } from "vitest";
import { SAMPLE_RATE, tone, wav } from "../local-service/speech/speak.ts";
import { soundOf } from "../src/main/render/testing/decode.ts";
import { STAGE_IDS } from "../src/shared/workspace/workflow.ts";
import { PLAIN_PAGE, startOstrel } from "./harness/index.ts";
import { say } from "./harness/say.ts";

const FORMAT = { id: "small", aspectRatio: "16:9", width: 480, height: 270 };
/** The pitches of three sentences in a recording, a second each with a second of silence behind it. */
const SENTENCES = [300, 500, 700];
/** What the user attaches to a further section, and then in its place. */
const OWN = [900, 1100];

test("a film that is cut from a recording says what its script says", async () => {
  await using app = await startOstrel({ pages: PLAIN_PAGE });
  await app.signIn();
  const page = await app.window();
  const pause = Buffer.alloc(2 * SAMPLE_RATE);
  const recording = wav(Buffer.concat(SENTENCES.flatMap((hertz) => [tone(hertz, 1), pause])));
  const folder = app.folder("Films", {
    "assets/audio/me.wav": recording,
    "assets/audio/bed.wav": wav(tone(150, 3)),
  });
  await page.evaluate(
    async ([root, format]) => {
      await window.api.workspace.open(root);
      await window.api.videos.create({ title: "Talk", description: "A talk.", formats: [format] });
      await window.api.videos.updateSettings("talk", { fps: 10 });
      const own = { id: "own", speakerId: "", text: "By hand." };
      await window.api.videos.saveScript("talk", { title: "Talk", speakers: [], sections: [own] });
      await window.api.voice.transcribeRecording("talk", "assets/audio/me.wav");
    },
    [folder, FORMAT] as const,
  );
  const replaced = await page.evaluate(async () => {
    const { bringBack, undo, undoSteps } = window.api.reviews;
    await bringBack((await undoSteps()).at(-1)!.id);
    const { sections } = await window.api.videos.getScript("talk");
    await undo();
    return sections;
  });
  expect(replaced).toMatchObject([{ text: "By hand." }]);
  for (const stage of STAGE_IDS) {
    await say(page, "Go on", "talk");
    await page.evaluate((id) => window.api.workflow.approve("talk", id), stage);
  }
  const problem = () => page.evaluate(() => window.api.studio.outdatedNarration("talk"));
  expect(await problem()).toBeNull();

  /** Exports the film, and returns which sentences are heard in each of its seconds. */
  const exported = async (name: string): Promise<number[][]> => {
    const file = path.join(app.home, name);
    app.answerDialogs(file);
    await page.evaluate(() => window.api.render.start("talk", "small"));
    await expect.poll(() => fs.existsSync(file), { timeout: 240_000 }).toBe(true);
    const level = soundOf(file);
    const { durationInFrames, fps } = (await page.evaluate(() => window.api.videos.list()))[0]!;
    return Array.from({ length: Math.round(durationInFrames / fps) }, (_, second) =>
      [...SENTENCES, ...OWN].filter((hertz) => level(hertz, second + 0.3) > 0.05),
    );
  };

  // The second sentence is deleted, and the frame rate changed.
  await page.evaluate(async () => {
    const { videos } = window.api;
    const script = await videos.getScript("talk");
    const [{ recording: slice }] = script.sections.splice(1, 1) as [(typeof script.sections)[0]];
    const removed = [{ start: slice!.start, end: slice!.end }];
    await videos.saveScript("talk", { ...script, recording: { ...script.recording!, removed } });
    await videos.updateSettings("talk", { fps: 24 });
  });
  expect(await exported("before.mp4")).toEqual([[300], [], [500], [], [700]]);
  const heard = await page.evaluate(() => window.heard);
  const message = "The film still has the earlier “(speech-2).”";
  expect(heard).toContainEqual([
    "onOutdatedNarration",
    { video: "talk", problem: expect.objectContaining({ message }) },
  ]);

  await say(page, (await problem())!.request!, "talk");
  expect(await problem()).toBeNull();
  expect(await exported("after.mp4")).toEqual([[300], [700]]);

  // Music plays, and a sound of the user's own is added and then replaced by another.
  await page.evaluate(async () => {
    const { videos } = window.api;
    const script = await videos.getScript("talk");
    const { speakerId } = script.sections[0]!;
    script.sections.push({ id: "end", speakerId, text: "Goodbye." });
    await videos.saveScript("talk", script);
    const music = {
      id: "bed",
      kind: "music",
      title: "Bed",
      detail: "",
      path: "assets/audio/bed.wav",
    } as const;
    await videos.saveStoryboard("talk", { ...(await videos.getStoryboard("talk")), media: [music] });
  });
  for (const [index, message] of [
    "The film lacks “Goodbye.”",
    "The film still has the earlier “Goodbye.”",
  ].entries()) {
    const own = path.join(app.home, `own-${index}.wav`);
    fs.writeFileSync(own, wav(tone(OWN[index]!, 1)));
    app.answerDialogs([own]);
    await page.evaluate(() => window.api.media.attachNarration("talk", "end"));
    const found = await problem();
    expect(found?.message).toBe(message);
    await say(page, found!.request!, "talk");
    expect(await problem()).toBeNull();
  }

  // Only cuts that hold at any frame rate keep the deleted sentence out.
  await page.evaluate(() => window.api.videos.updateSettings("talk", { fps: 10 }));
  expect(await exported("slower.mp4")).toEqual([[300], [700], [1100]]);
});
