import { useContext, useLayoutEffect, useRef, type RefObject } from "react";
import { FrameContext } from "../core/frame.tsx";
import { continueRender, delayRender } from "../core/readiness.ts";

/**
 * Holds the frame back until the image that is seen has loaded, or has failed to. The image has to be marked for
 * synchronous decoding: then no frame is painted without it from there on, and none waits for its decoding twice.
 *
 * Every draw takes a handle of its own while that lasts, so none is lost when the state is reset between frames.
 */
export function useHeldImage(label: string): RefObject<HTMLImageElement | null> {
  useContext(FrameContext); // so that every frame draws it, also inside a component that stays the same
  const ref = useRef<HTMLImageElement>(null);
  useLayoutEffect(() => {
    const image = ref.current!;
    if (image.complete) return;
    const handle = delayRender(label);
    const release = () => {
      image.removeEventListener("load", release);
      image.removeEventListener("error", release);
      continueRender(handle);
    };
    image.addEventListener("load", release);
    image.addEventListener("error", release);
    return release;
  });
  return ref;
}
