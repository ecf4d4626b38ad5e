import { expect, test } from "vitest";
import { FORMAT_PRESETS, toFormat } from "../../../../src/shared/formats.ts";
import { openPage } from "../../../testing/index.ts";
import type { Specimen } from "../specimen.fixture.tsx";

const [landscape, large, vertical, square, portrait] = FORMAT_PRESETS.map(toFormat);
const custom = { id: "2000x1000", aspectRatio: "2:1", width: 2000, height: 1000 };

async function open(specimen: Specimen) {
  const page = await openPage({ module: "shell/kit/specimen.fixture.tsx" });
  await page.evaluate((shown) => window.show(shown), specimen);
  return { page, reported: () => page.evaluate(() => window.reported) };
}

test("a typed size is made even and named", async () => {
  const { page, reported } = await open({ name: "CustomSize", props: {}, reports: "onAdd" });
  const [width, height] = [page.getByLabel("Width"), page.getByLabel("Height")];
  const add = page.getByRole("button", { name: "Add" });
  await width.fill("");
  await width.pressSequentially("2a000");
  expect(await width.inputValue()).toBe("2000");
  await height.fill("1000");
  await add.click();
  await width.fill("1921");
  await height.fill("1081");
  await height.press("Enter");
  expect(await reported()).toEqual([
    custom,
    { id: "1922x1082", aspectRatio: "961:541", width: 1922, height: 1082 },
  ]);
  await width.fill("239");
  expect(await add.isDisabled()).toBe(true);
});

test("the primary format is a preset or a size of one's own", async () => {
  const { page, reported } = await open({ name: "PrimaryFormatPicker", props: { value: custom } });
  const tile = (name: string) => page.getByRole("radio", { name });
  expect(await tile("Custom 2000×1000").isChecked()).toBe(true);
  await tile("Vertical").click();
  await tile("Custom Any size").click();
  expect(await tile("Custom 1080×1920").isChecked()).toBe(true);
  // A typed size counts without the button, and one that a preset has doesn't take one out of typing.
  await page.getByLabel("Width").fill("1920");
  await page.getByLabel("Height").fill("1080");
  await page.keyboard.press("Tab");
  expect(await tile("Custom 1920×1080").isChecked()).toBe(true);
  expect((await reported()).at(-1)).toEqual(landscape);
  await tile("Vertical").click();
  expect((await reported()).at(-1)).toEqual(vertical);
});

test("a list of formats is added to, reordered and never emptied", async () => {
  const { page, reported } = await open({
    name: "FormatList",
    props: { formats: [landscape, vertical, square] },
    holds: "formats",
  });
  const last = async () => (await reported()).at(-1);
  const entry = (size: string) => page.getByRole("listitem").filter({ hasText: size });
  const addFormat = page.getByRole("button", { name: "Add format" });

  await entry("1080×1080").getByRole("button", { name: "Make primary" }).click();
  expect(await last()).toEqual([square, landscape, vertical]);
  await addFormat.click();
  await page.getByRole("button", { name: "Portrait" }).click();
  await addFormat.click();
  await page.getByRole("button", { name: "Landscape 4K" }).click();
  expect(await last()).toEqual([square, landscape, vertical, portrait, large]);

  // The size that is offered is listed already: nothing happens.
  const before = (await reported()).length;
  await addFormat.click();
  await page.getByRole("button", { name: "Add", exact: true }).click();
  expect(await page.getByLabel("Width").isVisible()).toBe(true);
  expect((await reported()).length).toBe(before);
  await page.keyboard.press("Escape");

  for (const ratio of ["1:1", "9:16", "4:5", "16:9"]) {
    await page
      .getByRole("button", { name: `Remove ${ratio}` })
      .first()
      .click();
  }
  expect(await last()).toEqual([large]);
  const remove = page.getByRole("button", { name: "Remove 16:9" });
  expect(await remove.isDisabled()).toBe(true);
  await remove.hover();
  await page.getByRole("tooltip", { name: "A video needs at least one format" }).waitFor();
});
