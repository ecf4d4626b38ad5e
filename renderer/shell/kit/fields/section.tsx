import { ChevronRight, Info } from "lucide-react";
import { useId, useState, type ReactNode } from "react";
import { recall, remember } from "../../../local-storage.ts";
import { classes } from "../dom/classes.ts";
import { Badge } from "../controls/marks.tsx";
import { Tooltip } from "../overlays/tooltip.tsx";
import { rowGridClass, rowLabelClass } from "./look.ts";

const OPEN_SECTIONS_KEY = "studio.inspector.sections";

/** Section id → whether the person left it open. */
const openSections = () => (recall(OPEN_SECTIONS_KEY) ?? {}) as Record<string, unknown>;

export interface InspectorSectionProps {
  /** Sections of the same id are left open or closed together: the next clip's looks like the last one's. */
  id: string;
  title: string;
  /** How much is in it, when there is any. */
  count?: number;
  /** What it is about. */
  hint?: string;
  /** Controls at the end of the header. */
  actions?: ReactNode;
  /** Its actions change what is in it, so using one opens it. */
  opensOnAction?: boolean;
  defaultOpen?: boolean;
  children: ReactNode;
}

/** One part of a property panel, under a header that opens and closes it. */
export function InspectorSection({
  id,
  title,
  count = 0,
  hint,
  actions,
  opensOnAction,
  defaultOpen = true,
  children,
}: InspectorSectionProps) {
  const [open, setOpen] = useState(() => {
    const stored = openSections()[id];
    return typeof stored === "boolean" ? stored : defaultOpen;
  });
  const names = useId();
  const toggle = () => {
    setOpen(!open);
    remember(OPEN_SECTIONS_KEY, { ...openSections(), [id]: !open });
  };
  return (
    <section aria-labelledby={`${names}-title`} className="border-b border-line last:border-b-0">
      <header className="flex h-9 items-center gap-1 pr-2">
        <button
          type="button"
          aria-expanded={open}
          aria-labelledby={`${names}-title`}
          aria-describedby={hint && `${names}-hint`}
          onClick={toggle}
          className="group/toggle flex min-w-0 flex-1 items-center gap-1.5 self-stretch pl-2 text-left text-xs font-semibold -outline-offset-2"
        >
          <ChevronRight
            className={classes(
              "size-3.5 shrink-0 text-faint transition-transform group-hover/toggle:text-ink",
              open && "rotate-90",
            )}
          />
          <span id={`${names}-title`} className="truncate">
            {title}
          </span>
          {count > 0 && <Badge>{count}</Badge>}
          {hint && (
            <Tooltip content={<span className="block max-w-56">{hint}</span>} side="bottom">
              <span id={`${names}-hint`} role="img" aria-label={hint}>
                <Info className="size-3.5 text-faint" />
              </span>
            </Tooltip>
          )}
        </button>
        <span className="contents" onClickCapture={opensOnAction && !open ? toggle : undefined}>
          {actions}
        </span>
      </header>
      {open && <div className="px-3 pb-3">{children}</div>}
    </section>
  );
}

export interface InspectorRowProps {
  label: ReactNode;
  /** The label's tooltip. */
  hint?: string;
  /** Its controls, in one line. */
  children: ReactNode;
}

export const InspectorRow = ({ label, hint, children }: InspectorRowProps) => (
  <div className={rowGridClass}>
    <Tooltip content={hint}>
      <div className={rowLabelClass}>
        {typeof label === "string" ? <span className="truncate">{label}</span> : label}
      </div>
    </Tooltip>
    <div className="flex min-w-0 items-center gap-1">{children}</div>
  </div>
);

/** A quiet sentence about what the section shows. */
export const SectionNote = ({ children }: { children: ReactNode }) => (
  <p className="text-2xs text-pretty text-muted not-first:mt-3">{children}</p>
);
