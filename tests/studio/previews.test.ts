import { expect, test } from "vitest";
import { startOstrel } from "../harness/index.ts";
import { card, stageColour, StudioVideo } from "./workspace.ts";

test("clips and components show what they look like", async () => {
  await using app = await startOstrel();
  const page = await app.window();
  await app.signIn();
  const video = new StudioVideo(app, [
    { id: "main", clips: [card("field", { component: "../../components/Field.tsx" })] },
  ]);
  video.component("Field", `export default () => <div style={{ height: "100%", background: "#00f" }} />;`);

  const clip = page.evaluate(() => new Promise((resolve) => window.api.studio.onNodePreview(resolve)));
  await video.open(page);
  const shown = { video: "harbour", clipId: "field", visual: "static", frames: [{ frame: 45 }] };
  expect(await clip).toMatchObject(shown);

  await page.getByRole("tab", { name: "Components" }).click();
  const field = page.getByRole("button", { name: "components/Field.tsx" });
  await field.locator("img").waitFor();
  await field.click();
  await page.getByRole("button", { name: "Preview", exact: true }).click();
  await expect.poll(() => stageColour(page)).toBe("0,0,255");
});
