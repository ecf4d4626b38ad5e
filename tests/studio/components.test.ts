import { expect, test } from "vitest";
import { startOstrel } from "../harness/index.ts";
import { card, stageColour, StudioVideo } from "./workspace.ts";

const filled = (colour: string, before = "") => `export default function Field() {
  ${before}
  return <div style={{ position: "absolute", inset: 0, background: "${colour}" }} />;
}
`;

test("a component is broken and mended while its video is open, and an endless loop stops only the stage", async () => {
  await using app = await startOstrel();
  const page = await app.window();
  await app.signIn();
  const component = "../../components/Field.tsx";
  const video = new StudioVideo(app, [{ id: "main", clips: [card("field", { component })] }]);
  video.component("Field", filled("#00f"));
  await video.open(page);
  const colour = () => stageColour(page);
  await expect.poll(colour).toBe("0,0,255");

  video.component("Field", filled("#0f0", "const broken = ;"));
  await page.getByText("This video has a problem.").waitFor();
  await page.getByRole("button", { name: "Show problems" }).click();
  await page.getByText("components/Field.tsx:2:18").waitFor();
  video.component("Field", filled("#0f0"));
  await page.getByText("No problems").waitFor();
  await expect.poll(colour).toBe("0,255,0");

  video.component(
    "Field",
    filled("#0f0", `if (arguments[0].title === "field") throw new Error("No field");`),
  );
  await page.getByText("No field").waitFor();
  video.write({ tracks: [{ id: "main", clips: [card("field", { component, props: { title: "Sea" } })] }] });
  await page.getByText("No problems").waitFor();

  video.component("Field", filled("#0f0", "for (;;);"));
  await page.getByRole("heading", { name: "The preview stopped responding" }).waitFor();
  await page.getByText("This happened after components/Field.tsx changed").waitFor();
  await page.getByRole("button", { name: "Restart without this component" }).click();
  await page.getByRole("tab", { name: "Timeline" }).click();
  video.component("Field", filled("#f00"));
  await expect.poll(colour).toBe("255,0,0");
  await expect.poll(() => page.getByText("This video has a problem.").count()).toBe(0);
});
