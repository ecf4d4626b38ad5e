import { expect, onTestFinished, test, vi } from "vitest";
import { ComponentPreviewer } from "./component-previewer.ts";

const componentPreview = vi.hoisted(() => vi.fn(() => new Promise(() => {})));
vi.mock("../../api.ts", async (original) => ({
  ...(await original<object>()),
  api: { files: { componentPreview } },
}));
vi.mock("../stage/index.ts", () => ({ StageHost: class {} }));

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
