/**
 * The shared look of the fields in property panels. Screens that lay out rows of their own use the same names.
 */

const FRAME =
  "w-full rounded-sm border border-line bg-field text-xs text-ink transition-colors not-disabled:hover:border-line-strong";

/** Text and colour inputs. */
export const fieldClass = `${FRAME} h-6 px-1.5 outline-none placeholder:text-faint focus:border-accent! focus:ring-2 focus:ring-accent-ring aria-invalid:border-danger! disabled:pointer-events-none disabled:opacity-60`;

/** The frame of a field made of several parts, such as a number with its unit. */
export const fieldShellClass = `${FRAME} flex h-6 items-stretch overflow-hidden has-[input:focus]:border-accent! has-[input:focus]:ring-2 has-[input:focus]:ring-accent-ring has-aria-invalid:border-danger! has-disabled:pointer-events-none has-disabled:opacity-60`;

/** Figures and codes, every digit as wide as the next. */
export const monoClass = "font-mono tabular-nums";

/** A row of the inspector: its label, then its value. */
export const rowGridClass = "grid grid-cols-[minmax(64px,38%)_minmax(0,1fr)] items-center";
export const rowLabelClass = "flex h-7 min-w-0 items-center pr-2 text-[11.5px] text-muted";

/** A button that shows itself only while one is at its row; the row is a `group/row`. */
export const rowIconButtonClass =
  "grid size-5 shrink-0 place-items-center rounded-xs text-muted opacity-unhovered transition-opacity group-hover/row:opacity-100 hover:bg-hover hover:text-ink focus-visible:opacity-100 aria-expanded:opacity-100 [&_svg]:size-3.5";
