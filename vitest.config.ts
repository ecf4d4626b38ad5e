import { globSync, readFileSync } from "node:fs";
import { availableParallelism } from "node:os";
import { relative } from "node:path";
import { defineConfig } from "vitest/config";
import { BaseSequencer, type TestSpecification } from "vitest/node";

const files = globSync("{src,stage,renderer,local-service,scripts,tests}/**/*.test.{ts,tsx}", {
  cwd: import.meta.dirname,
}).map((file) => file.replaceAll("\\", "/"));

/** Whether a test file starts browsers, ffmpeg or other programs, as its imports tell. */
const isHeavy = (file: string) =>
  /^tests\/|\/(testing|chromium)\//.test(file) ||
  /from "[^"]*(testing|harness|chromium|ffmpeg|child_process|local-service)/.test(
    readFileSync(new URL(file, import.meta.url), "utf8"),
  );

/** Time limits only end a test that hangs: they leave room for a slow and busy machine. */
const limits = (seconds: number) => ({
  testTimeout: seconds * 1000,
  hookTimeout: seconds * 1000,
  expect: { poll: { timeout: 60_000 } },
});

/**
 * Vitest starts large files first, so that no long one is left to run alone at the end. The tests of the whole app
 * are short to read and long to run.
 */
class WholeAppFirst extends BaseSequencer {
  override async sort(specifications: TestSpecification[]): Promise<TestSpecification[]> {
    const rank = ({ moduleId }: TestSpecification) =>
      relative(import.meta.dirname, moduleId).startsWith("tests") ? 0 : 1;
    return (await super.sort(specifications)).toSorted((one, other) => rank(one) - rank(other));
  }
}

/** Light tests run first, on all cores. A heavy one keeps more than one core busy, so fewer run together. */
export default defineConfig({
  test: {
    sequence: { sequencer: WholeAppFirst },
    projects: [
      { test: { name: "light", include: files.filter((file) => !isHeavy(file)), ...limits(120) } },
      {
        test: {
          name: "heavy",
          include: files.filter(isHeavy),
          maxWorkers: Math.ceil(availableParallelism() * 0.6),
          sequence: { groupOrder: 1 },
          ...limits(600),
        },
      },
    ],
  },
});
