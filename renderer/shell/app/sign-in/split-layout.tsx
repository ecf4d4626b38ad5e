/*
 * Frames a sign-in screen in two columns: step content and an optional footer on the left, a
 * drawing on the right. SplitLayout hands its step index to Stepper, which compares it with the
 * position of each label to pick a finished, current or upcoming look. StepHeading and TextLink
 * are separate pieces that a screen places among the children itself. Nothing here keeps state, so
 * what is drawn follows from the props alone.
 */
import { Check } from "lucide-react";
import type { ReactNode } from "react";
import { AppLogo, AppMenuButton, classes } from "../../kit/index.ts";

/**
 * The labels serve as React keys in Stepper, so they must be unique. A step is a zero-based
 * position in this array.
 */
const ONBOARDING_STEPS = ["Account"];

interface SplitLayoutProps {
  /** Index of the current step. */
  step: number;
  /**
   * Its wrapper is aria-hidden, so anything a screen reader user needs must be in the children
   * too.
   */
  drawing: ReactNode;
  footer?: ReactNode;
  children: ReactNode;
}

/** The frame of every sign-in step: the step, and a drawing beside it. */
export const SplitLayout = ({ step, drawing, footer, children }: SplitLayoutProps) => (
  <div className="flex h-full">
    <main className="flex min-w-0 flex-1 flex-col">
      <AppMenuButton corner />
      <div className="window-handle h-11 shrink-0" />
      <header className="flex items-center justify-between px-10">
        <AppLogo size={30} wordmark />
        <Stepper current={step} />
      </header>
      <div className="kit-edges min-h-0 flex-1 overflow-y-auto">
        <div className="mx-auto flex min-h-full w-full max-w-[428px] flex-col justify-center px-6 py-6 short:py-3">
          {children}
        </div>
      </div>
      {footer && (
        <footer className="flex items-end justify-between gap-6 px-10 pt-2 pb-6 text-xs text-muted short:pb-4">
          {footer}
        </footer>
      )}
    </main>
    <aside className="flex w-[min(380px,40vw)] shrink-0 flex-col border-l border-line bg-panel">
      <div className="window-handle h-11 shrink-0" />
      <div aria-hidden className="grid flex-1 place-items-center px-10 pb-11 *:w-full *:max-w-[300px]">
        {drawing}
      </div>
    </aside>
  </div>
);

/**
 * With current = 0 the first entry shows the number 1 in an accent outline and gets aria-current.
 * With current = 1 that entry would show a check instead.
 */
const Stepper = ({ current }: { current: number }) => (
  <ol aria-label="Sign-up progress" className="flex items-center gap-2 text-sm text-muted">
    {ONBOARDING_STEPS.map((label, index) => (
      <li
        key={label}
        aria-current={index === current ? "step" : undefined}
        className="flex items-center gap-2 aria-[current=step]:font-medium aria-[current=step]:text-ink"
      >
        {index > 0 && <span className="h-px w-5 bg-line-strong" />}
        <span
          className={classes(
            "grid size-5 place-items-center rounded-full border text-2xs tabular-nums",
            index < current && "border-accent bg-accent text-on-accent",
            index === current && "border-accent text-accent-ink",
            index > current && "border-line-strong",
          )}
        >
          {index < current ? <Check size={12} strokeWidth={3} /> : index + 1}
        </span>
        {label}
      </li>
    ))}
  </ol>
);

/**
 * The children land inside a paragraph, so they must be inline content, not lists or blocks.
 */
export const StepHeading = ({ title, children }: { title: string; children?: ReactNode }) => (
  <div className="mb-7 short:mb-5">
    <h1 className="font-display text-2xl font-bold text-balance">{title}</h1>
    {children && <p className="mt-2.5 text-md text-pretty text-muted">{children}</p>}
  </div>
);

/** A link within a sentence. It does something here, so it is a button. */
export const TextLink = ({ onClick, children }: { onClick: () => void; children: ReactNode }) => (
  <button
    type="button"
    onClick={onClick}
    className="rounded-xs font-medium text-accent-ink underline decoration-accent-line underline-offset-3 hover:decoration-current"
  >
    {children}
  </button>
);
