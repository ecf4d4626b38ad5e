import { Search } from "lucide-react";
import { createContext, use, useId, type ComponentPropsWithRef, type ReactNode } from "react";
import { classes } from "../dom/classes.ts";
import { monoClass } from "./look.ts";

/** Ties an input to the label and the notes around it. */
const Ties = createContext<{ id?: string; describedBy?: string; invalid?: boolean }>({});

export interface FormFieldProps {
  label: ReactNode;
  /** Quiet text below. */
  hint?: ReactNode;
  /** What is wrong; takes the hint's place. */
  error?: ReactNode;
  /** One `Input` or `TextArea`. */
  children: ReactNode;
}

/** A labelled input of a dialog or a settings page. */
export function FormField({ label, hint, error, children }: FormFieldProps) {
  const id = useId();
  const note = error ?? hint;
  return (
    <div className="flex flex-col gap-1.5">
      <label htmlFor={id} className="text-sm font-medium text-ink">
        {label}
      </label>
      <Ties value={{ id, describedBy: note ? `${id}-note` : undefined, invalid: !!error }}>{children}</Ties>
      {note && (
        <p
          id={`${id}-note`}
          role={error ? "alert" : undefined}
          className={classes("text-xs", error ? "text-danger-ink" : "text-muted")}
        >
          {note}
        </p>
      )}
    </div>
  );
}

const BOX =
  "w-full rounded-md border border-line-strong bg-field text-base text-ink transition-colors outline-none placeholder:text-faint not-disabled:hover:border-faint focus:border-accent! focus:ring-3 focus:ring-accent-ring aria-invalid:border-danger! disabled:opacity-60";

interface Mono {
  mono?: boolean;
}

export function Input({ mono, className, ...props }: ComponentPropsWithRef<"input"> & Mono) {
  const { id, describedBy, invalid } = use(Ties);
  return (
    <input
      type="text"
      id={id}
      aria-describedby={describedBy}
      aria-invalid={invalid || undefined}
      {...props}
      className={classes(BOX, "h-9 px-3", mono && monoClass, className)}
    />
  );
}

/** An input with a magnifier. `className` places the whole; `children` lie over the input's end. */
export function SearchInput({
  small,
  className,
  children,
  ...props
}: ComponentPropsWithRef<"input"> & { small?: boolean }) {
  return (
    <div className={classes("relative flex items-center", className)}>
      <Search
        size={small ? 14 : 15}
        className={classes("pointer-events-none absolute text-faint", small ? "left-2" : "left-3")}
      />
      <input
        type="search"
        {...props}
        className={classes(BOX, "text-ellipsis", small ? "h-7 pr-2 pl-7 text-xs!" : "h-9 px-9")}
      />
      {children}
    </div>
  );
}

/** Not resizable by hand: `rows` says how tall it is. */
export function TextArea({ mono, className, ...props }: ComponentPropsWithRef<"textarea"> & Mono) {
  const { id, describedBy, invalid } = use(Ties);
  return (
    <textarea
      id={id}
      aria-describedby={describedBy}
      aria-invalid={invalid || undefined}
      {...props}
      className={classes(BOX, "resize-none px-3 py-2", mono && monoClass, className)}
    />
  );
}
