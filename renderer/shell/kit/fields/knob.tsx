import { useRef, type KeyboardEvent, type ReactNode } from "react";
import { flushSync } from "react-dom";
import { clamp } from "../../../../src/shared/base/numbers.ts";
import { classes } from "../dom/classes.ts";
import { useWheel } from "../dom/events.ts";
import { Tooltip } from "../overlays/tooltip.tsx";
import { monoClass } from "./look.ts";
import { usePointerScrub } from "./pointer-scrub.ts";

/** The pointer's way, in pixels, over the whole range; with Shift it is this many times longer. */
const TRAVEL = 160;
const FINE = 5;
/** The wheel's way for one step, in pixels. */
const WHEEL_STEP_PX = 40;
/** Degrees clockwise from straight up. */
const START = -135;
const SWEEP = 270;

const SIZES = {
  sm: { dial: 48, ring: 3.5, pointer: 2, label: "text-[11.5px]", value: "text-2xs" },
  md: { dial: 64, ring: 5, pointer: 2.5, label: "text-[12.5px]", value: "text-xs" },
};

export interface KnobProps {
  label: string;
  value: number;
  min: number;
  max: number;
  step: number;
  /** A double-click goes back to it. */
  defaultValue: number;
  /** A knob that reads "Off" at its minimum is shown as off there. */
  format: (value: number) => string;
  /** What it does, as a tooltip. */
  help?: string;
  disabled?: boolean;
  size?: keyof typeof SIZES;
  onChange: (value: number) => void;
}

/** A value one turns: dragged up and down, with the wheel, or with the arrow keys. */
export function Knob({
  label,
  value,
  min,
  max,
  step,
  defaultValue,
  format,
  help,
  disabled,
  size = "sm",
  onChange,
}: KnobProps) {
  const set = (wanted: number) => {
    const snapped = clamp(Number((Math.round(wanted / step) * step).toFixed(4)), min, max);
    if (snapped !== value) onChange(snapped);
  };

  // Not snapped: many moves, each worth less than a step, add up to one.
  const position = useRef(value);
  const scrub = usePointerScrub<HTMLDivElement>({
    disabled,
    onStart: () => {
      position.current = value;
    },
    onMove: ({ dy, shift }) => {
      const perPixel = (max - min) / (shift ? TRAVEL * FINE : TRAVEL);
      position.current = clamp(position.current - dy * perPixel, min, max);
      set(position.current);
    },
    onEnd: () => {},
  });

  const wheel = useRef(0);
  useWheel(
    scrub.ref,
    (event) => {
      event.preventDefault();
      wheel.current +=
        event.deltaMode === event.DOM_DELTA_PIXEL ? event.deltaY : Math.sign(event.deltaY) * 40;
      const steps = Math.trunc(wheel.current / WHEEL_STEP_PX);
      wheel.current -= steps * WHEEL_STEP_PX;
      if (steps !== 0) flushSync(() => set(value - steps * step));
    },
    !disabled,
  );

  const onKeyDown = (event: KeyboardEvent) => {
    const by = event.shiftKey ? (max - min) / 10 : step;
    if (event.key === "ArrowUp" || event.key === "ArrowRight") set(value + by);
    else if (event.key === "ArrowDown" || event.key === "ArrowLeft") set(value - by);
    else if (event.key === "Home") onChange(min);
    else if (event.key === "End") onChange(max);
    else return;
    event.preventDefault();
    event.stopPropagation();
  };

  const look = SIZES[size];
  const text = format(value);
  const off = value <= min && text === "Off";
  return (
    <div
      className={classes(
        "flex min-w-0 flex-col items-center gap-1",
        disabled && "pointer-events-none opacity-50",
      )}
    >
      <span className={classes("max-w-full truncate text-muted", look.label)}>{label}</span>
      <Tooltip content={help} held={scrub.active}>
        <div
          {...scrub.handlers}
          ref={scrub.ref}
          role="slider"
          tabIndex={disabled ? undefined : 0}
          aria-label={label}
          aria-valuemin={min}
          aria-valuemax={max}
          aria-valuenow={value}
          aria-valuetext={text}
          aria-disabled={disabled || undefined}
          aria-orientation="vertical"
          onKeyDown={disabled ? undefined : onKeyDown}
          onDoubleClick={disabled ? undefined : () => onChange(defaultValue)}
          onPointerLeave={() => {
            wheel.current = 0;
          }}
          style={{ width: look.dial, height: look.dial }}
          className="relative shrink-0 touch-none rounded-full"
        >
          <Dial {...look} fraction={(value - min) / (max - min || 1)} turning={scrub.active} />
          {scrub.active && (
            <span
              className={classes(
                "absolute bottom-full left-1/2 mb-1 -translate-x-1/2 rounded-sm bg-tip px-1.5 py-0.5 text-2xs whitespace-nowrap text-on-tip",
                monoClass,
              )}
            >
              {text}
            </span>
          )}
        </div>
      </Tooltip>
      <span
        className={classes("max-w-full truncate", monoClass, look.value, off ? "text-muted" : "text-ink")}
      >
        {text}
      </span>
    </div>
  );
}

interface DialProps {
  dial: number;
  ring: number;
  pointer: number;
  fraction: number;
  turning: boolean;
}

function Dial({ dial, ring, pointer, fraction, turning }: DialProps) {
  const centre = dial / 2;
  const radius = centre - ring / 2 - 1.5;
  const face = radius * 0.75;
  const angle = START + fraction * SWEEP;
  const at = (degrees: number, distance: number) => {
    const radians = (degrees * Math.PI) / 180;
    return [centre + distance * Math.sin(radians), centre - distance * Math.cos(radians)] as const;
  };
  const arc = (to: number) =>
    `M${at(START, radius)} A${radius} ${radius} 0 ${to - START > 180 ? 1 : 0} 1 ${at(to, radius)}`;
  const [tipX, tipY] = at(angle, face * 0.86);
  return (
    <svg width={dial} height={dial} fill="none" strokeLinecap="round" aria-hidden>
      <path d={arc(START + SWEEP)} strokeWidth={ring} className="stroke-press" />
      {fraction > 0.001 && <path d={arc(angle)} strokeWidth={ring} className="stroke-accent" />}
      <circle
        cx={centre}
        cy={centre}
        r={face}
        strokeWidth={turning ? 1.5 : 1}
        className={classes("fill-raised", turning ? "stroke-accent" : "stroke-line-strong")}
      />
      <line x1={centre} y1={centre} x2={tipX} y2={tipY} strokeWidth={pointer} className="stroke-ink" />
    </svg>
  );
}

export const KnobGrid = ({ children }: { children: ReactNode }) => (
  <div className="grid grid-cols-3 gap-x-1 gap-y-3">{children}</div>
);
