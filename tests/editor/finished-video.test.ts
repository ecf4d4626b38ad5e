import { execFileSync } from "node:child_process";
import path from "node:path";
import { expect, test } from "vitest";
import { Workspace } from "../../src/main/workspace/index.ts";
import { startOstrel } from "../harness/index.ts";

const FORMAT = { id: "small", aspectRatio: "16:9", width: 480, height: 270 };
const LENGTH = 12;

/** A video of which everything is there, and nothing approved. */
function prepareVideo(folder: string): void {
  const workspace = Workspace.init(folder);
  const { slug } = workspace.createVideo({ title: "Sunset", description: "Red.", formats: [FORMAT] });
  const brief = workspace.getBrief(slug);
  const objective = "After watching, the viewer can…";
  workspace.saveBrief(slug, { ...brief, body: brief.body.replace(objective, "They know what red is.") });
  const script = workspace.getScript(slug);
  const section = { id: "s1", speakerId: script.speakers[0]!.id, text: "This is red." };
  workspace.saveScript(slug, { ...script, sections: [section] });
  workspace.saveStoryboard(slug, {
    scenes: [
      {
        id: "one",
        title: "Red",
        sectionIds: ["s1"],
        keyPoint: "Red",
        visual: "All red",
        onScreenText: "",
        components: [],
      },
    ],
  });
  workspace.writeText(
    "components/red.tsx",
    `export default () => <div style={{ position: "absolute", inset: 0, background: "#c00000" }} />;`,
  );
  const clip = { id: "red", title: "Red", type: "component", component: "../../components/red.tsx" };
  const manifest = JSON.parse(workspace.readText(`videos/${slug}/video.json`));
  manifest.tracks = [{ id: "main", clips: [{ ...clip, durationInFrames: LENGTH }] }];
  workspace.writeText(`videos/${slug}/video.json`, JSON.stringify(manifest));
  workspace.close();
}

/** Length in frames, size, and the colour of the first picture. */
function look(video: string) {
  const probe = (entries: string) =>
    execFileSync("ffprobe", [
      ...["-v", "error", "-select_streams", "v", "-count_frames", "-show_entries", entries],
      ...["-of", "csv=p=0", video],
    ])
      .toString()
      .trim();
  const [red, green, blue] = execFileSync("ffmpeg", [
    ...["-v", "error", "-i", video, "-frames:v", "1", "-vf", "scale=1:1", "-pix_fmt", "rgb24"],
    ...["-f", "rawvideo", "-"],
  ]);
  return { frames: probe("stream=nb_read_frames"), size: probe("stream=width,height"), red, green, blue };
}

test("a finished video is approved stage by stage and exported", async () => {
  await using app = await startOstrel();
  const folder = app.folder("Films");
  prepareVideo(folder);
  await app.signIn();
  app.answerDialogs([folder]);
  await app.choose("File", "Open Workspace…");
  const page = await app.window();
  for (const stage of ["Brief", "Script", "Storyboard", "Media", "Video"]) {
    await page.getByRole("tab", { name: stage, selected: true }).waitFor();
    await page.getByRole("button", { name: `Approve ${stage.toLowerCase()}` }).click();
  }
  await page.getByText("The video is signed off.").waitFor();

  const output = path.join(app.home, "Sunset.mp4");
  app.answerDialogs(output);
  await page.getByRole("button", { name: "Render video" }).click();
  await page.getByRole("menuitem", { name: "480×270" }).click();
  await page.getByText("Render complete").hover(); // A notice stays while the pointer is on it.
  const { red, green, blue, ...shape } = look(output);
  expect(shape).toEqual({ frames: String(LENGTH), size: "480,270" });
  expect([red! > 180, green! < 20, blue! < 20]).toEqual([true, true, true]);
  await page.getByRole("button", { name: "Show in folder" }).click();
  await expect.poll(() => app.outside).toEqual([{ action: "reveal", target: output }]);
});
