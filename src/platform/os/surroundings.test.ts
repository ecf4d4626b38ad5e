import { chmodSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { createImages } from "./images.ts";
import { desktopEntry } from "./app/links.ts";
import { createOpener } from "./opener.ts";
import { createPower } from "./power.ts";
import { bestDisplay } from "./screen.ts";

test("pictures are scaled and keep their colours and their transparency", async () => {
  const images = createImages();
  const pixels = Buffer.from([255, 0, 0, 255, 0, 0, 255, 128]);
  const png = await images.png({ pixels, width: 2, height: 1 });
  expect((await images.decode(png)).pixels).toEqual(pixels);
  expect(await images.decode(png, { width: 4 })).toMatchObject({ width: 4, height: 2 });
});

test("the display that shows most of a window counts, else the main one", () => {
  const display = (x: number, main: boolean) => {
    const bounds = { x, y: 0, width: 1000, height: 800 };
    return { bounds, workArea: bounds, main };
  };
  const displays = [display(-1000, false), display(0, true)];
  expect(bestDisplay(displays, { x: -700, y: 0, width: 900, height: 500 })).toBe(displays[0]);
  expect(bestDisplay(displays, { x: 5000, y: 0, width: 900, height: 500 })).toBe(displays[1]);
  expect(bestDisplay(displays)).toBe(displays[1]);
});

test("a computer that slept is noticed, a busy one isn't", () => {
  vi.useFakeTimers();
  const resumed = vi.fn();
  createPower().onResume(resumed);
  vi.advanceTimersByTime(60_000);
  expect(resumed).not.toHaveBeenCalled();
  vi.setSystemTime(Date.now() + 3_600_000);
  vi.advanceTimersByTime(10_000);
  expect(resumed).toHaveBeenCalledTimes(1);
  vi.useRealTimers();
});

test.runIf(process.platform === "linux")(
  "a path that looks like an option or a command opens as a path",
  async () => {
    const folder = mkdtempSync(join(tmpdir(), "desk-outside-"));
    writeFileSync(join(folder, "xdg-open"), `#!/bin/sh\nprintf '%s|' "$@" >> "${folder}/opened"\n`);
    chmodSync(join(folder, "xdg-open"), 0o755);
    vi.stubEnv("PATH", `${folder}:/usr/bin:/bin`);
    const opener = createOpener();
    await opener.openPath("--help $(id)");
    await opener.openUrl("https://example.com/?a=1&b='2'");
    expect(readFileSync(join(folder, "opened"), "utf8")).toBe(
      `${process.cwd()}/--help $(id)|https://example.com/?a=1&b=%272%27|`,
    );
    await expect(opener.openUrl("--help")).rejects.toThrow();
    vi.unstubAllEnvs();
    rmSync(folder, { recursive: true, force: true });
  },
);

test("a program's path with signs of its own survives in the announcement of links", () => {
  const entry = desktopEntry({
    scheme: "trial",
    app: "Trial",
    command: ["/a b/no$de", "/x/100%/app.ts", "/x/app.ts"],
  });
  expect(entry).toContain(String.raw`Exec="/a b/no\\$de" "/x/100%%/app.ts" /x/app.ts %u`);
});
