import { Button, Keys } from "../../shell/kit/index.ts";
import { menuKeys, QUICK_ACTIONS } from "./prompts.ts";

/** Greets the user in a conversation that has no message yet. */
export const EmptyChat = ({
  onPrompt,
  onMore,
}: {
  onPrompt: (prompt: string) => void;
  onMore: () => void;
}) => (
  <div className="m-auto flex w-full max-w-100 flex-col items-center py-2 text-center">
    <Drawing />
    <h2 className="font-display text-lg font-semibold text-balance">Tell me what you want to make</h2>
    <p className="mt-1.5 max-w-[36ch] text-balance text-muted">
      I'll help you write the script, create the scenes, and bring it all together.
    </p>
    <div className="mt-5 mb-3 grid w-full grid-cols-2 gap-2">
      {QUICK_ACTIONS.map(({ id, label, prompt, icon: Icon, colour }) => (
        <button
          key={id}
          type="button"
          onClick={() => onPrompt(prompt)}
          className="flex min-h-10 items-center gap-2 rounded-lg border border-line bg-raised px-2.5 py-1.5 text-left text-xs font-medium @xs:text-sm shadow-low transition-colors hover:border-line-strong active:bg-press"
        >
          <Icon size={16} className={`shrink-0 ${colour}`} />
          {label}
        </button>
      ))}
    </div>
    <Button size="sm" variant="ghost" className="gap-2! text-muted" onClick={onMore}>
      More prompts and actions
      <Keys keys={menuKeys()} />
    </Button>
  </div>
);

/** A video between two frames of its storyboard. */
const Drawing = () => (
  <svg
    aria-hidden
    viewBox="0 0 168 96"
    width={168}
    strokeLinecap="round"
    strokeLinejoin="round"
    className="mb-4 short:hidden"
  >
    <rect
      x="10"
      y="26"
      width="70"
      height="46"
      rx="7"
      transform="rotate(-9 45 49)"
      className="fill-sunken stroke-line-strong"
    />
    <rect
      x="88"
      y="26"
      width="70"
      height="46"
      rx="7"
      transform="rotate(9 123 49)"
      className="fill-sunken stroke-line-strong"
    />
    <rect x="40" y="20" width="88" height="62" rx="9" className="fill-raised stroke-accent-line" />
    <path d="m78 36 16 9.5-16 9.5z" strokeWidth={3} className="fill-accent stroke-accent" />
    <path d="M52 70h64" strokeWidth={3} className="stroke-press" />
    <path d="M52 70h26" strokeWidth={3} className="stroke-accent" />
    <path
      d="M134 2q2 8 10 10-8 2-10 10-2-8-10-10 8-2 10-10M30 6q1 4 5 5-4 1-5 5-1-4-5-5 4-1 5-5"
      className="fill-accent"
    />
  </svg>
);
