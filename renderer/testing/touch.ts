import type { Locator } from "playwright-core";

/** Touches an element in its middle, and moves the finger from there by so many pixels before it leaves. */
export async function touch(target: Locator, [dx, dy]: [x: number, y: number] = [0, 0]): Promise<void> {
  const page = target.page();
  const session = await page.context().newCDPSession(page);
  const box = (await target.boundingBox())!;
  const [x, y] = [box.x + box.width / 2, box.y + box.height / 2];
  const send = (type: "touchStart" | "touchMove" | "touchEnd", touchPoints: { x: number; y: number }[]) =>
    session.send("Input.dispatchTouchEvent", { type, touchPoints });
  await send("touchStart", [{ x, y }]);
  if (dx || dy) {
    await send("touchMove", [{ x: x + dx / 2, y: y + dy / 2 }]);
    await send("touchMove", [{ x: x + dx, y: y + dy }]);
  }
  await send("touchEnd", []);
  await session.detach();
}
