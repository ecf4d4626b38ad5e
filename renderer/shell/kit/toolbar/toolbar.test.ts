import { expect, test } from "vitest";
import { openPage } from "../../../testing/index.ts";
import type { Toolbar } from "./toolbar.fixture.tsx";

async function openToolbar() {
  const page = await openPage({ module: "shell/kit/toolbar/toolbar.fixture.tsx" });
  /** Changes the toolbar and returns the density of every frame that was drawn since. */
  const change = (toolbar: Partial<Toolbar>) =>
    page.evaluate(async (toolbar) => {
      const seen = new Set<string>();
      window.setToolbar(toolbar);
      for (let frame = 0; frame < 4; frame++) {
        // A message sent while a frame is made arrives after it was laid out and drawn.
        await new Promise((drawn) =>
          requestAnimationFrame(() => {
            const { port1, port2 } = new MessageChannel();
            port1.onmessage = drawn;
            port2.postMessage(null);
          }),
        );
        seen.add(document.querySelector("output")!.textContent);
      }
      return [...seen];
    }, toolbar);
  const buttons = () =>
    page
      .getByRole("button")
      .evaluateAll((all) => all.map((button) => button.textContent || button.ariaLabel));
  return { page, change, buttons };
}

test("the toolbar folds what doesn't fit, and nobody sees it trying", async () => {
  const { page, change, buttons } = await openToolbar();
  const cases: [width: number, density: string, buttons: string[]][] = [
    [900, "full", ["Import files", "Build"]],
    [280, "narrow", ["Build", "More"]],
    [900, "full", ["Import files", "Build"]],
    [640, "compact", ["Import files", "Build"]],
    [420, "condensed", ["Import files", "Build", "More"]],
  ];
  let last = "full";
  for (const [width, density, expected] of cases) {
    // The old density may still be on screen until React has drawn, but never one in between.
    const drawn = await change({ width });
    expect([last, density], `${width} px`).toEqual(expect.arrayContaining(drawn));
    expect(drawn.at(-1), `${width} px`).toBe(density);
    expect(await buttons(), `${width} px`).toEqual(expected);
    last = density;
  }
  await page.getByRole("button", { name: "More" }).click();
  expect(await page.getByRole("menu").innerText()).toMatch(/12 scenes\s+Search…/);
});

test("a toolbar whose actions all fit has no menu, and at its narrowest has them all in it", async () => {
  const { change, buttons, page } = await openToolbar();
  const actions = [
    { label: "Copy" },
    { label: "Snapping", pressed: true },
    { label: "Stuck", disabled: true },
  ];
  await change({ width: 900, controls: null, actions });
  expect(await buttons()).toEqual(["Copy", "Snapping", "Stuck"]);
  await change({ width: 180 });
  expect(await buttons()).toEqual(["More"]);
  await page.getByRole("button", { name: "More" }).click();
  await page.getByRole("menuitem", { name: "Snapping On" }).waitFor();
  expect(await page.getByRole("menuitem", { name: "Stuck" }).isDisabled()).toBe(true);
});

test("content that grows by itself is fitted, and a shortened title keeps its claim", async () => {
  const { page, change } = await openToolbar();
  await change({ width: 700 });
  const density = page.locator("output");
  expect(await density.textContent()).toBe("full");
  await page.locator("#controls").evaluate((box) => (box.style.width = "300px"));
  await expect.poll(() => density.textContent()).toBe("compact");

  const title = "A title that is much longer than any toolbar of this width could show";
  expect((await change({ width: 300, title })).at(-1)).toBe("narrow");
  expect((await change({ width: 500 })).at(-1)).toBe("narrow");
  expect((await change({ title: "Media" })).at(-1)).toBe("condensed");
});
