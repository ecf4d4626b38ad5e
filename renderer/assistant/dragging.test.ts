import { expect, test } from "vitest";
import { openPage } from "../testing/index.ts";

test("files may be dropped anywhere in an area, and other drags aren't its business", async () => {
  const page = await openPage({ module: "assistant/dragging.fixture.tsx" });
  const [area, inside] = [page.getByLabel("Area"), page.getByText("Inside")];
  const said = () => page.getByRole("status").textContent();
  const files = await page.evaluateHandle(() => {
    const data = new DataTransfer();
    data.items.add(new File([], "a.png"));
    return data;
  });
  await area.dispatchEvent("dragenter", { dataTransfer: files });
  await inside.dispatchEvent("dragenter", { dataTransfer: files });
  await area.dispatchEvent("dragleave", { dataTransfer: files });
  expect(await said()).toBe("Drop here");
  await inside.dispatchEvent("dragleave", { dataTransfer: files });
  expect(await said()).toBe("");
  // A line that goes away under the file is never left.
  await inside.dispatchEvent("dragenter", { dataTransfer: files });
  await area.dispatchEvent("dragenter", { dataTransfer: files });
  await area.dispatchEvent("dragleave", { dataTransfer: files });
  expect(await said()).toBe("");
  await inside.dispatchEvent("dragenter", { dataTransfer: files });
  await inside.hover();
  await expect.poll(said).toBe("");
  await inside.dispatchEvent("dragenter", { dataTransfer: files });
  await inside.dispatchEvent("drop", { dataTransfer: files });
  expect(await said()).toBe("a.png");

  const reference = await page.evaluateHandle(() => new DataTransfer());
  await page.getByText("Scene").dispatchEvent("dragstart", { dataTransfer: reference });
  await inside.dispatchEvent("dragenter", { dataTransfer: reference });
  expect(await said()).toBe("a.png");
  expect(await reference.evaluate((data) => data.types.map((type) => [type, data.getData(type)]))).toEqual([
    ["application/x-ostrel-reference", JSON.stringify({ kind: "scene", id: "s1", label: "Scene 01" })],
    ["text/plain", "Scene 01"],
  ]);
});
