import { expect, onTestFinished, test, vi } from "vitest";
import type { HiddenPage } from "../../../platform/contract.ts";
import { startRendering, type RenderDesktop } from "../desktop.ts";
import { RenderWindow } from "./render-window.ts";

test.each<[string, (window: RenderWindow) => Promise<unknown>]>([
  ["a script", (window) => window.exec("")],
  ["a picture", (window) => window.capture("jpeg")],
  ["another size", (window) => window.resize({ width: 2, height: 2 })],
])("doesn't wait for ever when a page hangs that is asked for %s", async (_, ask) => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const never = () => new Promise<never>(() => undefined);
  const page: Partial<HiddenPage> = {
    run: never,
    capture: never,
    resize: never,
    onGone: () => () => undefined,
  };
  startRendering({ hiddenPages: { open: () => Promise.resolve(page) } } as unknown as RenderDesktop);
  const asked = expect(ask(await RenderWindow.create({ width: 1, height: 1 }))).rejects.toThrow(
    "stopped responding",
  );
  await vi.advanceTimersByTimeAsync(30_000);
  await asked;
});
