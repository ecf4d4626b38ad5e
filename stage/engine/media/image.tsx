import { useImperativeHandle, type ComponentProps } from "react";
import { useHeldImage } from "./held-image.ts";
import { loadedAddress, recordedAddress } from "./source.ts";

export interface ImgProps extends Omit<ComponentProps<"img">, "src"> {
  /** `staticFile("assets/images/logo.png")` */
  src: string;
}

/** An image that no frame is captured without. */
export function Img({ src, alt = "", ref, ...attributes }: ImgProps) {
  const address = src && loadedAddress(src);
  const image = useHeldImage(`Img:${recordedAddress(src)}`);
  useImperativeHandle(ref, () => image.current!);
  return <img {...attributes} ref={image} src={address} alt={alt} loading="eager" decoding="sync" />;
}
