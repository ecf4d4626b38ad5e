import { expect, onTestFinished, test, vi } from "vitest";
import { ComponentPreviewer } from "./component-previewer.ts";

const componentPreview = vi.hoisted(() => vi.fn<() => Promise<unknown>>(() => new Promise(() => {})));
const update = vi.hoisted(() => vi.fn());
vi.mock("../../api.ts", async (original) => ({
  ...(await original<object>()),
  api: { files: { componentPreview } },
}));
vi.mock("../stage/index.ts", () => ({
  StageHost: class {
    update = update;
  },
}));

test("a text is compiled once, when the typing rests", () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const previewer = new ComponentPreviewer("components/Badge.tsx");
  for (const source of ["a", "ab", "abc"]) {
    previewer.compileSoon(source);
    vi.advanceTimersByTime(299);
  }
  expect(componentPreview).not.toHaveBeenCalled();
  vi.advanceTimersByTime(1);
  expect(componentPreview.mock.calls).toEqual([["components/Badge.tsx", "abc"]]);
});

test("a component plays on until its code or a media file changes", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const previewer = new ComponentPreviewer("components/Badge.tsx");
  const compile = async (version: string, assetVersion: number) => {
    const snapshot = { manifest: {}, modules: [{ version }], assetVersion, diagnostics: [] };
    componentPreview.mockResolvedValueOnce({ setup: null, snapshot });
    previewer.compileSoon("text");
    await vi.advanceTimersByTimeAsync(300);
    return update.mock.calls.length;
  };
  expect(await compile("a", 1)).toBe(0);
  expect(await compile("a", 1)).toBe(0);
  expect(await compile("b", 1)).toBe(1);
  expect(await compile("b", 2)).toBe(2);
});
