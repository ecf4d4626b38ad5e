import type { RenderStatus } from "../../../shared/render.ts";

const listeners = new Set<(status: RenderStatus) => void>();

/** Answers the function that ends it. */
export function onRenderStatus(listener: (status: RenderStatus) => void): () => void {
  listeners.add(listener);
  return () => listeners.delete(listener);
}

export function sendStatus(status: RenderStatus): void {
  for (const listener of listeners) {
    try {
      listener(status);
    } catch (error) {
      console.error("[render]", error);
    }
  }
}
