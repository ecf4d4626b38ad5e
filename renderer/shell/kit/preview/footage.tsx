import { VideoOff } from "lucide-react";
import { useState, type ComponentProps, type ReactNode } from "react";
import { classes } from "../dom/classes.ts";

/** A video, or a sentence in the place of one whose picture the browser can't decode. Its sound may play all the same. */
export function Footage({
  src,
  className,
  ...video
}: Omit<ComponentProps<"video">, "onLoadedMetadata" | "onError">) {
  const [unplayableSrc, setUnplayableSrc] = useState<string>();
  const isUnplayable = unplayableSrc !== undefined && unplayableSrc === src;
  return (
    <>
      <video
        {...video}
        src={src}
        // Where only the sound is known, there is no error.
        onLoadedMetadata={({ currentTarget }) => currentTarget.videoWidth === 0 && setUnplayableSrc(src)}
        onError={() => setUnplayableSrc(src)}
        className={classes(className, isUnplayable && "hidden")}
      />
      {isUnplayable && <UnplayableFootage />}
    </>
  );
}

export const UnplayableFootage = () => (
  <Undecodable icon={<VideoOff />}>This footage can't be played here.</Undecodable>
);

/** Fills the place of what the browser can't decode. */
export const Undecodable = ({ icon, children }: { icon: ReactNode; children: string }) => (
  <div className="flex h-full flex-col items-center justify-center gap-2 p-2 text-center text-xs text-muted">
    <span className="text-faint [&>svg]:size-7 [&>svg]:stroke-[1.5]">{icon}</span>
    {children}
  </div>
);
