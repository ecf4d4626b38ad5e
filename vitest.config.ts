import { globSync, readFileSync } from "node:fs";
import { availableParallelism } from "node:os";
import { defineConfig } from "vitest/config";

const files = globSync("{src,stage,renderer,local-service,scripts,tests}/**/*.test.{ts,tsx}", {
  cwd: import.meta.dirname,
}).map((file) => file.replaceAll("\\", "/"));

/** Whether a test file starts browsers, ffmpeg or other programs, as its imports tell. */
const isHeavy = (file: string) =>
  /^tests\/|\/testing\//.test(file) ||
  /from "[^"]*(testing|harness|chromium|ffmpeg|child_process|local-service)/.test(
    readFileSync(new URL(file, import.meta.url), "utf8"),
  );

/** Time limits only end a test that hangs: they leave room for a slow and busy machine. */
const limits = (seconds: number) => ({
  testTimeout: seconds * 1000,
  hookTimeout: seconds * 1000,
  expect: { poll: { timeout: 60_000 } },
});

/** Light tests run first, on all cores. A heavy one keeps more than one core busy, so fewer run together. */
export default defineConfig({
  test: {
    projects: [
      { test: { name: "light", include: files.filter((file) => !isHeavy(file)), ...limits(120) } },
      {
        test: {
          name: "heavy",
          include: files.filter(isHeavy),
          maxWorkers: Math.ceil(availableParallelism() * 0.6),
          sequence: { groupOrder: 1 },
          ...limits(300),
        },
      },
    ],
  },
});
