import type { ReactNode } from "react";
import type { Scene } from "../../../src/shared/workspace/storyboard.ts";
import { classes, FilePicture } from "../../shell/kit/index.ts";
import "./frame.css";

interface FrameProps {
  scene: Scene;
  /** Width over height. */
  aspect: number;
  /** A new frame may be on its way. */
  pending: boolean;
  className?: string;
  /** Lies over the picture. */
  children?: ReactNode;
}

/** A scene's frame; its words while it has none, or the picture is missing. */
export function Frame({ scene, aspect, pending, className, children }: FrameProps) {
  const words = (
    <div className="absolute inset-0 grid place-items-center px-[10%]">
      <p className="line-clamp-3 max-w-full text-center font-display text-[clamp(13px,6.5cqw,24px)] leading-tight font-semibold break-words whitespace-pre-line text-muted">
        {scene.onScreenText || scene.keyPoint || scene.title}
      </p>
    </div>
  );
  return (
    <div
      style={{ aspectRatio: aspect }}
      className={classes("@container relative w-full overflow-hidden bg-sunken", className)}
    >
      {scene.image ? (
        <FilePicture
          path={scene.image}
          fallback={words}
          className={classes("absolute size-full object-contain transition-opacity", pending && "opacity-40")}
        />
      ) : (
        words
      )}
      {pending && <div aria-hidden className="frame-shimmer pointer-events-none absolute inset-y-0 w-1/2" />}
      {children}
    </div>
  );
}
