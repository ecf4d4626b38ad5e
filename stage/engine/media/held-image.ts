import { useContext, useLayoutEffect, useRef, type RefObject } from "react";
import { FrameContext } from "../core/frame.tsx";
import { continueRender, delayRender } from "../core/readiness.ts";

/**
 * Holds the frame back until the image that is seen has been decoded, or has failed to load. Every draw takes a
 * handle of its own while that lasts, so none is lost when the state is reset between two frames.
 */
export function useHeldImage(label: string, address: string): RefObject<HTMLImageElement | null> {
  useContext(FrameContext); // so that every frame draws it, also inside a component that stays the same
  const image = useRef<HTMLImageElement>(null);
  const settled = useRef<string>(null);
  useLayoutEffect(() => {
    if (settled.current === address) return;
    const handle = delayRender(label);
    let current = true;
    const settle = () => {
      if (current) settled.current = address;
      continueRender(handle);
    };
    image.current!.decode().then(settle, settle);
    return () => {
      current = false;
      continueRender(handle);
    };
  });
  return image;
}
