import { Slider as Control } from "radix-ui";
import { INPUT_LIKE } from "../dom/events.ts";
import { classes } from "../dom/classes.ts";
import { monoClass } from "./look.ts";
import { NumberField } from "./number-field.tsx";

export interface SliderProps {
  value: number;
  onChange: (value: number) => void;
  min: number;
  max: number;
  step: number;
  disabled?: boolean;
  /** The accessible name. */
  label: string;
  /** The value as assistive technology says it. */
  valueText?: string;
  /** Called when a drag is released, and after each key. */
  onCommit?: (value: number) => void;
}

export const Slider = ({
  value,
  onChange,
  onCommit,
  min,
  max,
  step,
  disabled,
  label,
  valueText,
}: SliderProps) => (
  <Control.Root
    value={[value]}
    onValueChange={([now]) => now !== undefined && onChange(now)}
    onValueCommit={([now]) => now !== undefined && onCommit?.(now)}
    min={min}
    max={max}
    step={step}
    disabled={disabled}
    className="group relative flex h-5 min-w-0 flex-1 touch-none items-center select-none data-disabled:opacity-50"
  >
    <Control.Track className="relative h-1 grow overflow-hidden rounded-full bg-press">
      <Control.Range className="absolute h-full bg-accent" />
    </Control.Track>
    <Control.Thumb
      {...INPUT_LIKE}
      aria-label={label}
      aria-valuetext={valueText}
      className="block size-3.5 rounded-full border border-line-strong bg-grip shadow-low transition-transform group-hover:scale-110"
    />
  </Control.Root>
);

export interface SliderFieldProps extends Omit<SliderProps, "valueText" | "onCommit"> {
  unit?: string;
  /** Shows the value as this text; otherwise a number field stands after the slider. */
  format?: (value: number) => string;
}

export function SliderField({ unit, format, ...slider }: SliderFieldProps) {
  return (
    <div className="flex w-full items-center gap-2.5">
      <Slider {...slider} valueText={format?.(slider.value)} />
      {format ? (
        <span
          style={{ minWidth: `${longest(format(slider.min), format(slider.max))}ch` }}
          className={classes("shrink-0 text-right text-xs text-muted", monoClass)}
        >
          {format(slider.value)}
        </span>
      ) : (
        <div className="w-18 shrink-0">
          <NumberField {...slider} unit={unit} />
        </div>
      )}
    </div>
  );
}

/** The slider's end stays where it is while the text after it grows. */
const longest = (...texts: string[]) => Math.max(...texts.map((text) => text.length));
