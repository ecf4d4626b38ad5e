import { useState, type ReactNode } from "react";
import { useFileSource } from "../file-source.ts";

interface FilePictureProps {
  path: string;
  className: string;
  /** Shown when the file is missing or can't be decoded. */
  fallback?: ReactNode;
}

/** A small picture of a workspace file, never a broken one. */
export function FilePicture({ path, className, fallback }: FilePictureProps) {
  const source = useFileSource(path);
  const [failed, setFailed] = useState<string>();
  if (failed === source) return fallback;
  return (
    <img
      src={source}
      alt=""
      loading="lazy"
      draggable={false}
      onError={() => setFailed(source)}
      className={`shrink-0 object-cover ${className}`}
    />
  );
}
