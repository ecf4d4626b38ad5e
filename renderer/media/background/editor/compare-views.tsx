import { ChevronsLeftRight } from "lucide-react";
import { memo, useState, type KeyboardEvent, type PointerEvent, type ReactNode } from "react";
import { clamp } from "../../../../src/shared/base/numbers.ts";
import { classes, SegmentedField, type SegmentedFieldProps } from "../../../shell/kit/index.ts";

const COMPARE_OPTIONS = [
  { value: "result", label: "Result", title: "The footage with the new background" },
  { value: "original", label: "Original", title: "The footage as filmed" },
  { value: "split", label: "Split", title: "Original on the left, result on the right. Drag the line." },
  { value: "matte", label: "Matte", title: "What was found as you: white is kept, black is replaced" },
] as const;

export type CompareView = (typeof COMPARE_OPTIONS)[number]["value"];

export const CompareField = memo(function CompareField(
  field: Pick<SegmentedFieldProps<CompareView>, "value" | "onChange" | "disabled">,
) {
  return <SegmentedField label="Compare" size="md" options={COMPARE_OPTIONS} {...field} />;
});

/** The share of the width that an arrow key moves the line. */
const KEY_STEP = 0.02;

/** A picture or video that is fitted whole into the viewport, over the ones before it. */
export const layerClass = "absolute inset-0 size-full object-contain";

const labelClass =
  "pointer-events-none absolute rounded-md bg-picture-shade px-2 py-1 text-xs text-on-picture";

/** A few words in the viewport's top right corner. */
export const CornerBadge = ({ children }: { children: ReactNode }) => (
  <div className={classes(labelClass, "top-3 right-3 ml-3 flex items-center gap-1.5")}>{children}</div>
);

/** The style that cuts a layer off right of the line. */
export const leftOf = (position: number) => ({ clipPath: `inset(0 ${(1 - position) * 100}% 0 0)` });

/** Two pictures on either side of a line, which starts in the middle. */
export function Split({ left, right }: { left: ReactNode; right: ReactNode }) {
  const [position, setPosition] = useState(0.5);
  return (
    <>
      {right}
      <div className="absolute inset-0" style={leftOf(position)}>
        {left}
      </div>
      <SplitHandle position={position} onChange={setPosition} />
    </>
  );
}

interface SplitHandleProps {
  /** From 0 to 1, across the handle's parent. */
  position: number;
  onChange: (position: number) => void;
}

export function SplitHandle({ position, onChange }: SplitHandleProps) {
  const moveTo = (wanted: number) => onChange(clamp(wanted, 0, 1));
  const follow = ({ currentTarget, clientX }: PointerEvent) => {
    const { left, width } = currentTarget.parentElement!.getBoundingClientRect();
    moveTo((clientX - left) / width);
  };
  const onKeyDown = (event: KeyboardEvent) => {
    const step = { ArrowLeft: -KEY_STEP, ArrowRight: KEY_STEP }[event.key];
    if (!step) return;
    event.preventDefault();
    event.stopPropagation(); // the player would step a frame
    moveTo(position + step);
  };
  return (
    <div
      role="slider"
      tabIndex={0}
      aria-label="Comparison line"
      aria-valuemin={0}
      aria-valuemax={100}
      aria-valuenow={Math.round(position * 100)}
      onKeyDown={onKeyDown}
      onPointerDown={(event) => {
        event.currentTarget.setPointerCapture(event.pointerId);
        follow(event);
      }}
      onPointerMove={(event) => event.currentTarget.hasPointerCapture(event.pointerId) && follow(event)}
      style={{ left: `${position * 100}%` }}
      className="group absolute inset-y-0 -ml-4 w-8 cursor-grab touch-none outline-none select-none active:cursor-grabbing"
    >
      <span className="absolute inset-y-0 left-1/2 -ml-px w-0.5 bg-on-picture ring-1 ring-scrim" />
      <span className="absolute inset-0 m-auto grid size-7 place-items-center rounded-full bg-picture-shade text-on-picture ring-2 ring-on-picture group-focus-visible:bg-accent">
        <ChevronsLeftRight size={16} />
      </span>
      <span className={classes(labelClass, "right-6 bottom-3")}>Original</span>
      <span className={classes(labelClass, "bottom-3 left-6")}>Result</span>
    </div>
  );
}
