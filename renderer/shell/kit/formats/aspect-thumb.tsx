import { classes } from "../dom/classes.ts";

export interface AspectThumbProps {
  width: number;
  height: number;
  active?: boolean;
  /** Of the longer side, in pixels. */
  size?: number;
}

/** A small box in a picture's proportions. */
export function AspectThumb({ width, height, active, size = 28 }: AspectThumbProps) {
  const scale = size / Math.max(width, height);
  return (
    <span style={{ width: size + 6, height: size + 6 }} className="inline-grid shrink-0 place-items-center">
      <span
        style={{ width: width * scale, height: height * scale }}
        className={classes("rounded-xs border-2", active ? "border-accent bg-accent-soft" : "border-faint")}
      />
    </span>
  );
}
