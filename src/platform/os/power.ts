import { Listeners } from "../../shared/base/listeners.ts";
import type { Power } from "../contract.ts";

const TICK_MS = 10_000;
/** A tick that comes later than this by the wall clock has slept; a busy process is never that late. */
const SLEPT_MS = 40_000;

export function createPower(): Power {
  const listeners = new Listeners();
  let last = Date.now();
  setInterval(() => {
    const now = Date.now();
    const slept = now - last > SLEPT_MS;
    last = now;
    if (slept) listeners.emit();
  }, TICK_MS).unref();
  return {
    onResume(listener) {
      return listeners.subscribe(listener);
    },
  };
}
