import { ImageOff } from "lucide-react";
import { useState, type ComponentProps, type ReactNode } from "react";
import { useFileSource } from "../../../file-source.ts";
import { Undecodable } from "./footage.tsx";

interface PictureProps extends ComponentProps<"img"> {
  src: string;
  /** In place of the sentence, where there is no room for one. */
  fallback?: ReactNode;
}

/** A picture, or a sentence in the place of one that is missing or that the browser can't decode, as HEIC photos. */
export function Picture({ src, alt = "", fallback = <UndecodablePicture />, ...image }: PictureProps) {
  const [failed, setFailed] = useState<string>();
  if (failed === src) return fallback;
  return <img {...image} src={src} alt={alt} draggable={false} onError={() => setFailed(src)} />;
}

/** A picture of the workspace, as its file is now. */
export const FilePicture = ({ path, ...picture }: Omit<PictureProps, "src"> & { path: string }) => (
  <Picture loading="lazy" {...picture} src={useFileSource(path)} />
);

export const UndecodablePicture = () => (
  <Undecodable icon={<ImageOff />}>This picture can't be shown here.</Undecodable>
);
