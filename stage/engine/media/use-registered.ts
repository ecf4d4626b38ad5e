import { createContext, useLayoutEffect, useState } from "react";
import type { Registry } from "./registry.ts";

/** True while frames are drawn only to read the registries. */
export const SurveyContext = createContext(false);

let mounted = 0;

/** An id for the mounted element: one that mounts again gets a new one. */
export const useElementId = (kind: string): string => useState(() => `${kind}-${++mounted}`)[0];

/** Keeps an element's entry in a registry as of the last draw, for as long as the element is mounted. */
export function useRegistered<Clip extends { id: string }>(
  registry: Registry<Clip>,
  id: string,
  clip: Clip | null,
) {
  useLayoutEffect(() => {
    if (clip) registry.clips.set(id, clip);
    else registry.clips.delete(id);
  });
  useLayoutEffect(() => () => void registry.clips.delete(id), [registry, id]);
}
