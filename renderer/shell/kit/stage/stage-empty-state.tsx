import type { LucideIcon } from "lucide-react";
import type { ReactNode } from "react";

/** Each a neighbour of the accent, as light or dark as the theme has that. */
const TINTS = [
  "text-accent-ink",
  "text-[oklch(from_var(--accent-ink)_l_c_305)]",
  "text-[oklch(from_var(--accent-ink)_l_c_275)]",
];

export interface StageEmptyStateProps {
  title: string;
  text: string;
  /** Three of them, if any. */
  features?: readonly { icon: LucideIcon; title: string; text: string }[];
  /** Large buttons; the first one is the way on. */
  actions: ReactNode;
  /** Shown where there is room. */
  picture: ReactNode;
}

/** The ways into a stage of a video that has no content yet. */
export const StageEmptyState = ({ title, text, features, actions, picture }: StageEmptyStateProps) => (
  <div className="@container min-h-0 flex-1 overflow-y-auto">
    <div className="mx-auto flex min-h-full max-w-[960px] flex-col items-center justify-center gap-8 px-8 py-10 @3xl:flex-row @3xl:gap-14 [@media(max-height:640px)]:[zoom:0.8]">
      <div className="w-full max-w-[460px]">
        <h2 className="font-display text-2xl font-semibold text-balance">{title}</h2>
        <p className="mt-2 text-md text-pretty text-muted">{text}</p>
        <ul role="list" className="mt-7 flex flex-col gap-4.5 empty:hidden">
          {features?.map(({ icon: Icon, title, text }, index) => (
            <li key={title} className={`flex items-start gap-3.5 ${TINTS[index]}`}>
              <span className="grid size-10 shrink-0 place-items-center rounded-lg bg-current/10">
                <Icon size={19} strokeWidth={1.75} />
              </span>
              <span>
                <span className="block text-base font-medium text-ink">{title}</span>
                <span className="block text-sm text-pretty text-muted">{text}</span>
              </span>
            </li>
          ))}
        </ul>
        <div className="mt-8 flex flex-col gap-2.5 @sm:flex-row">{actions}</div>
      </div>
      <div
        aria-hidden
        className="order-first hidden w-full max-w-[280px] @md:block @3xl:order-none @3xl:max-w-[420px] @3xl:flex-1 [@media(max-height:720px)]:@max-3xl:hidden"
      >
        {picture}
      </div>
    </div>
  </div>
);
