import fs from "node:fs";
import os from "node:os";
import path from "node:path";
import { expect, test } from "vitest";
import { PLAIN_PAGE, startOstrel } from "./harness/index.ts";

/** Stands for the new version: all it does is to say that it was started. */
const NEW_VERSION = `#!/bin/sh\ntouch "$APPIMAGE.started"\n`;

test.runIf(process.platform === "linux")("a damaged update installs nothing, a right one does", async () => {
  using place = fs.mkdtempDisposableSync(path.join(os.tmpdir(), "ostrel-image-"));
  const image = path.join(place.path, "Ostrel.AppImage");
  fs.writeFileSync(image, "the old version");
  await using app = await startOstrel({ pages: PLAIN_PAGE, env: { QX_UPDATE_DEV: "1", APPIMAGE: image } });
  const page = await app.window();
  app.service.publish({ version: "9.0.0", file: Buffer.from(NEW_VERSION), releaseNotes: "Faster." });
  const update = (step: "check" | "download") => page.evaluate((name) => window.api.updates[name](), step);

  expect(await update("check")).toMatchObject({ state: "available", version: "9.0.0" });
  app.service.script("GET /downloads/*", () => new Response(NEW_VERSION.replace("touch", "rm -r")));
  expect(await update("download")).toMatchObject({
    state: "error",
    error: "The download was damaged. Try again.",
  });
  await app.quit();
  expect(fs.readFileSync(image, "utf8")).toBe("the old version");

  await app.start();
  app.answerDialogs(0); // Download
  await app.choose("Help", "Check for Updates…");
  await expect
    .poll(() => app.menu("Help"))
    .toContainEqual({ label: "Restart to Update (9.0.0)", enabled: true });
  expect(app.dialogs.at(-1)!.options.message).toBe("Version 9.0.0 is available.");
  await app.choose("Help", "Restart to Update (9.0.0)");
  await app.ended();
  expect(fs.readFileSync(image, "utf8")).toBe(NEW_VERSION);
  await expect.poll(() => fs.existsSync(`${image}.started`)).toBe(true);
});
