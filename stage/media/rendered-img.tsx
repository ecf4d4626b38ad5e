import { useContext, useImperativeHandle, useLayoutEffect, useRef } from "react";
import { continueRender, delayRender, useCurrentFrame, useVideoConfig } from "../engine/core/index.ts";
import { Img, type ImgProps } from "../engine/media/index.ts";
import { loadedAddress } from "../engine/media/source.ts";
import { SurveyContext } from "../engine/media/use-registered.ts";
import type { AnimationPicture } from "./animations.worker.ts";

const CAN_MOVE = /\.(gif|webp|a?png|avif)$/i;

/** Addresses of pictures that don't move. */
const stills = new Set<string>();
let worker: Worker | undefined;

function pictureAt(address: string, seconds: number): Promise<AnimationPicture | null> {
  worker ??= new Worker(new URL("./animations.worker.ts", import.meta.url), { type: "module" });
  const { port1, port2 } = new MessageChannel();
  worker.postMessage({ address, seconds }, [port2]);
  return new Promise((resolve) => {
    port1.onmessage = ({ data }) => {
      port1.close();
      resolve(data);
    };
  });
}

/**
 * The engine's Img where single frames are drawn: an animation shows the picture that belongs to the frame. By itself
 * it would play on while the frame is awaited, and in each window of an export for itself.
 */
export function RenderedImg({ ref, ...props }: ImgProps) {
  const address = props.src && loadedAddress(props.src);
  const seconds = useCurrentFrame() / useVideoConfig().fps;
  const isSurveyed = useContext(SurveyContext);
  const image = useRef<HTMLImageElement>(null);
  const shown = useRef<{ address: string; index: number }>(null);
  useImperativeHandle(ref, () => image.current!);
  useLayoutEffect(() => {
    if (isSurveyed || !CAN_MOVE.test(address) || stills.has(address)) return;
    const handle = delayRender(`Img:${address}`);
    let isOver = false;
    const show = async () => {
      const picture = await pictureAt(address, Math.max(0, seconds));
      if (!picture) return void stills.add(address);
      if (isOver || (shown.current?.address === address && shown.current.index === picture.index)) return;
      shown.current = { address, index: picture.index };
      const url = URL.createObjectURL(picture.png);
      image.current!.src = url;
      await image.current!.decode().catch(() => undefined); // Another one has taken its place.
      URL.revokeObjectURL(url);
    };
    void show().finally(() => continueRender(handle));
    return () => {
      isOver = true;
      continueRender(handle);
    };
  }, [address, seconds, isSurveyed]);
  return <Img {...props} ref={image} />;
}
