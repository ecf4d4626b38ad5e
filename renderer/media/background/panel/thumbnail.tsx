import { Image } from "lucide-react";
import { classes, FilePicture, Tooltip } from "../../../shell/kit/index.ts";

interface ThumbnailProps {
  /** In the workspace. */
  path: string | undefined;
  alt?: string;
  /** Gives it its width. */
  className: string;
}

/** A picture cropped to 16:9, or a placeholder when there is none or the browser can't decode it. */
export function Thumbnail({ path, alt = "", className }: ThumbnailProps) {
  const icon = <Image size={14} aria-label={alt || undefined} className="text-faint" />;
  return (
    <span
      className={classes(
        "relative grid aspect-video shrink-0 place-items-center overflow-hidden rounded-sm bg-press",
        className,
      )}
    >
      {path ? (
        <FilePicture
          path={path}
          alt={alt}
          fallback={icon}
          className="absolute inset-0 size-full object-cover"
        />
      ) : (
        icon
      )}
    </span>
  );
}

interface PictureChoiceProps {
  path: string;
  /** The accessible name. */
  name: string;
  selected?: boolean;
  onChoose: () => void;
}

/** One picture of a grid to choose from. */
export const PictureChoice = ({ path, name, selected, onChoose }: PictureChoiceProps) => (
  <Tooltip content={path} mono>
    <button
      type="button"
      aria-pressed={selected}
      onClick={onChoose}
      className="rounded-sm ring-accent-line transition-shadow hover:ring-2 aria-pressed:ring-2 aria-pressed:ring-accent"
    >
      <Thumbnail path={path} alt={name} className="w-full" />
    </button>
  </Tooltip>
);
