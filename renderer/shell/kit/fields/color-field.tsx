import { classes } from "../dom/classes.ts";
import { Tooltip } from "../overlays/tooltip.tsx";
import { NumberField } from "./number-field.tsx";
import { TextField } from "./text-field.tsx";

/** #RGB, #RRGGBB or #RRGGBBAA. */
export const isHexColour = (text: string) => /^#([0-9a-f]{3}|[0-9a-f]{6}|[0-9a-f]{8})$/i.test(text);

const sixDigits = (colour: string) =>
  colour.length === 4 ? colour.replace(/[0-9a-f]/gi, "$&$&") : colour.slice(0, 7);

export interface ColorFieldProps {
  /** Any text: what is no colour shows an empty swatch. */
  value: string;
  onChange: (text: string) => void;
  disabled?: boolean;
  /** The accessible name. */
  label: string;
}

/** A colour as a swatch with the system's chooser, as text, and its opacity where the text has one. */
export function ColorField({ value, onChange, disabled, label }: ColorFieldProps) {
  const valid = isHexColour(value);
  // A component also takes names and functions, such as "red".
  const isNone = value !== "" && !CSS.supports("color", value);
  const alpha = valid && value.length === 9 ? value.slice(7) : undefined;
  return (
    <div className="flex w-full items-center gap-1.5">
      <span
        className={classes(
          "kit-checks relative size-6 shrink-0 overflow-hidden rounded-sm border border-line-strong has-focus-visible:outline-2 has-focus-visible:outline-offset-2 has-focus-visible:outline-accent",
          disabled && "opacity-60",
        )}
      >
        <span className="absolute inset-0" style={{ background: valid ? value : "var(--field)" }} />
        <input
          type="color"
          aria-label={`${label} colour`}
          disabled={disabled}
          value={valid ? sixDigits(value).toLowerCase() : "#000000"}
          onChange={(event) => onChange(event.target.value.toUpperCase() + (alpha ?? ""))}
          className="absolute inset-0 size-full opacity-0"
        />
      </span>
      <Tooltip content={isNone && "This isn't a colour"} side="bottom">
        <div className="min-w-0 flex-1">
          <TextField
            live
            mono
            label={label}
            value={value}
            onChange={onChange}
            disabled={disabled}
            invalid={isNone}
          />
        </div>
      </Tooltip>
      {alpha !== undefined && (
        <div className="w-17 shrink-0">
          <NumberField
            live
            label={`${label} opacity`}
            unit="%"
            min={0}
            max={100}
            disabled={disabled}
            value={Math.round((parseInt(alpha, 16) / 255) * 100)}
            onChange={(percent) => onChange(sixDigits(value) + twoHexDigits((percent / 100) * 255))}
          />
        </div>
      )}
    </div>
  );
}

const twoHexDigits = (byte: number) => Math.round(byte).toString(16).toUpperCase().padStart(2, "0");
