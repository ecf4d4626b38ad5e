import type { ComponentPropsWithRef, MouseEvent, ReactNode } from "react";
import { classes } from "../dom/classes.ts";
import { Spinner } from "./spinner.tsx";
import { Tooltip, type TooltipProps } from "../overlays/tooltip.tsx";

export interface ButtonProps extends Omit<ComponentPropsWithRef<"button">, "title"> {
  /** "solid" is the next step: at most one in sight. "danger" is for what can't be taken back. */
  variant?: "solid" | "outline" | "ghost" | "danger";
  /** 24, 32 or 40 px tall. */
  size?: "sm" | "md" | "lg";
  icon?: ReactNode;
  /** A spinner in the icon's place. It doesn't disable the button. */
  busy?: boolean;
  /** A toggle that is on or off. */
  pressed?: boolean;
  /** It goes back and forth, so that each click of a double click counts, whatever its variant. */
  toggles?: boolean;
  /** Also shown while the button is disabled: then it can say why. */
  tooltip?: TooltipProps["content"];
  tooltipSide?: TooltipProps["side"];
  /** The tooltip stays when the button is pressed, to say what came of it. */
  tooltipStays?: boolean;
}

const BASE =
  "inline-flex shrink-0 items-center justify-center rounded-md border font-medium whitespace-nowrap transition-colors select-none [&_svg]:shrink-0";

const VARIANTS = {
  solid:
    "border-transparent bg-accent text-on-accent shadow-low not-aria-disabled:hover:bg-accent-strong not-aria-disabled:active:brightness-95",
  outline:
    "border-line-strong bg-raised text-ink shadow-low not-aria-disabled:hover:border-faint not-aria-disabled:active:bg-press aria-expanded:bg-press",
  ghost:
    "border-transparent text-ink not-aria-disabled:hover:bg-hover not-aria-disabled:active:bg-press aria-expanded:bg-press",
  danger:
    "border-transparent bg-danger text-on-accent shadow-low not-aria-disabled:hover:bg-danger-strong not-aria-disabled:active:brightness-95",
};
const PRESSED = "border-accent-line bg-accent-soft text-accent-ink shadow-none";
/** Colour says "go on here". A button that can't be pressed has none, however faded. */
const COLOURLESS = "border-transparent bg-press text-faint";

const SIZES = {
  sm: "h-6 gap-1 px-2 text-xs [&_svg]:size-3.5",
  md: "h-8 gap-1.5 px-3 text-sm [&_svg]:size-4",
  lg: "h-10 gap-2 px-4 text-base [&_svg]:size-4.5",
};
const SQUARES = {
  sm: "size-6 rounded-sm [&_svg]:size-3.5",
  md: "size-8 [&_svg]:size-4",
  lg: "size-10 [&_svg]:size-5",
};

/**
 * A disabled button still hears the pointer, for its tooltip, and keeps the focus that it had: the browser's own
 * disabled state would drop the keyboard's place. It is left out of the tab order unless it has something to say.
 */
export function Button(props: ButtonProps) {
  return <BaseButton {...props} shape={SIZES[props.size ?? "md"]} />;
}

export interface IconButtonProps extends Omit<ButtonProps, "children" | "aria-label"> {
  /** The accessible name, and the tooltip unless another is given. */
  label: string;
}

export function IconButton({ label, tooltip = label, variant = "ghost", ...props }: IconButtonProps) {
  return (
    <BaseButton
      {...props}
      variant={variant}
      tooltip={tooltip}
      aria-label={label}
      shape={SQUARES[props.size ?? "md"]}
    />
  );
}

function BaseButton({
  variant = "outline",
  size,
  shape,
  icon,
  busy,
  pressed,
  toggles,
  tooltip,
  tooltipSide,
  tooltipStays,
  disabled,
  className,
  children,
  ...props
}: ButtonProps & { shape: string }) {
  const inert = disabled && {
    onClick: refuse,
    onDoubleClick: undefined,
    onPointerDown: undefined,
    onKeyDown: undefined,
    tabIndex: tooltip && tooltip !== props["aria-label"] ? 0 : -1,
  };
  // One that is at work can't be pressed either, but isn't out of reach.
  const faded = disabled && !busy;
  const coloured = variant === "solid" || variant === "danger";
  const look = pressed ? PRESSED : faded && coloured ? COLOURLESS : VARIANTS[variant];
  return (
    <Tooltip content={tooltip} side={tooltipSide} stays={tooltipStays || disabled}>
      <button
        type="button"
        data-once={(coloured && !toggles) || undefined}
        {...props}
        {...inert}
        aria-disabled={disabled || undefined}
        aria-pressed={pressed}
        className={classes(BASE, shape, look, faded && !coloured && "opacity-45", className)}
      >
        {busy ? <Spinner size={size === "sm" ? 14 : 16} /> : icon}
        {children}
      </button>
    </Tooltip>
  );
}

/** Pressing Enter in a form's field clicks its button too. */
function refuse(event: MouseEvent) {
  event.preventDefault();
  event.stopPropagation();
}
