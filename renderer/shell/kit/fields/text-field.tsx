import type { ChangeEvent, KeyboardEvent } from "react";
import { classes } from "../dom/classes.ts";
import { ownEscape, useDraft } from "./draft.ts";
import { fieldClass, monoClass } from "./look.ts";

export interface TextFieldProps {
  value: string;
  onChange: (text: string) => void;
  /** Reports every keystroke; otherwise the text is reported when the field is left. */
  live?: boolean;
  mono?: boolean;
  disabled?: boolean;
  /** The accessible name. */
  label: string;
  placeholder?: string;
  invalid?: boolean;
}

/** One line: Enter leaves the field, Escape puts the old text back. */
export function TextField({ label, mono, placeholder, invalid, ...options }: TextFieldProps) {
  const { revert, ...input } = useTextInput(options);
  const onKeyDown = (event: KeyboardEvent<HTMLInputElement>) => {
    if (event.nativeEvent.isComposing) return;
    if (event.key === "Enter") event.currentTarget.blur();
    if (event.key === "Escape") revert();
  };
  return (
    <input
      {...input}
      type="text"
      aria-label={label}
      aria-invalid={invalid || undefined}
      placeholder={placeholder}
      spellCheck={false}
      onKeyDown={onKeyDown}
      className={classes(fieldClass, mono && monoClass)}
    />
  );
}

export type TextAreaFieldProps = Omit<TextFieldProps, "mono" | "placeholder" | "invalid">;

/** Several lines, growing with the text up to a point. Escape puts the old text back. */
export function TextAreaField({ label, ...options }: TextAreaFieldProps) {
  const { revert, ...input } = useTextInput(options);
  return (
    <textarea
      {...input}
      aria-label={label}
      spellCheck
      onKeyDown={(event) => event.key === "Escape" && !event.nativeEvent.isComposing && revert()}
      className={classes(
        fieldClass,
        "block h-auto max-h-40 min-h-11 resize-none py-1 leading-4 [field-sizing:content]",
      )}
    />
  );
}

function useTextInput({
  value,
  onChange,
  live,
  disabled,
}: Pick<TextFieldProps, "value" | "onChange" | "live" | "disabled">) {
  const { draft, setDraft, edited, revert, enter, leave } = useDraft(value, onChange);
  if (live) {
    return {
      value,
      disabled,
      onChange: (event: ChangeEvent<HTMLInputElement | HTMLTextAreaElement>) => onChange(event.target.value),
      revert: () => {},
    };
  }
  return {
    value: draft,
    disabled,
    onChange: (event: ChangeEvent<HTMLInputElement | HTMLTextAreaElement>) => setDraft(event.target.value),
    onFocus: enter,
    onBlur: leave,
    revert,
    ...ownEscape(edited),
  };
}
