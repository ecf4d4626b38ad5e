import type { ReactNode } from "react";
import { plural } from "../../../src/shared/base/plural.ts";
import type { NarrationSnapshot } from "../../../src/shared/narration/session.ts";
import { Button } from "../../shell/kit/index.ts";
import { countDone, type Narration, type NarrationScreen } from "../narration.ts";
import { formatClock, sectionName, stateLabel } from "../texts.ts";
import { ProgressRing, StepBadge } from "./step-marks.tsx";

interface RailProps {
  narration: Narration;
  snapshot: NarrationSnapshot;
  screen: NarrationScreen;
}

export function Rail({ narration, snapshot: { steps, session }, screen }: RailProps) {
  const done = countDone(steps);
  const isFinished = steps.length > 0 && steps.every(({ mastered }) => mastered) && session.finishedAt;
  return (
    <nav aria-label="Sections" className="flex w-66 shrink-0 flex-col border-r border-line bg-panel">
      <div className="border-b border-line p-2">
        <Entry
          mark={<ProgressRing done={done} total={steps.length} size={40} />}
          title="Recording progress"
          detail={`${done} of ${plural(steps.length, "section")} done`}
          current={screen.kind === "overview"}
          onClick={() => narration.show({ kind: "overview" })}
        />
      </div>
      <ol className="kit-edges min-h-0 flex-1 space-y-0.5 overflow-y-auto p-2">
        {steps.map((step) => {
          const current = screen.kind === "section" && screen.index === step.index;
          return (
            <li key={step.sectionId} ref={current ? reveal : undefined}>
              <Entry
                mark={<StepBadge step={step} current={current} />}
                title={step.text.trim() || sectionName(step)}
                detail={
                  stateLabel(step) + (step.durationSeconds ? ` · ${formatClock(step.durationSeconds)}` : "")
                }
                current={current}
                onClick={() => narration.go(step.index)}
              />
            </li>
          );
        })}
      </ol>
      <div className="border-t border-line p-3">
        <Button
          variant={screen.kind === "finish" ? "outline" : "solid"}
          disabled={steps.length === 0}
          onClick={() => narration.show({ kind: "finish" })}
          className="w-full"
        >
          {isFinished ? "Narration finished" : "Finish narration"}
        </Button>
      </div>
    </nav>
  );
}

/** Scrolls the list itself: `scrollIntoView` would also move the place from which the Tab key goes on. */
function reveal(item: HTMLElement | null): void {
  if (!item) return;
  const list = item.parentElement!;
  const [own, view] = [item.getBoundingClientRect(), list.getBoundingClientRect()];
  list.scrollTop += Math.min(0, own.top - view.top) + Math.max(0, own.bottom - view.bottom);
}

interface EntryProps {
  mark: ReactNode;
  title: string;
  detail: string;
  current: boolean;
  onClick: () => void;
}

const Entry = ({ mark, title, detail, current, onClick }: EntryProps) => (
  <button
    type="button"
    aria-current={current || undefined}
    onClick={onClick}
    className="flex w-full items-center gap-2.5 rounded-md p-2 text-left -outline-offset-2 transition-colors hover:bg-hover aria-[current]:bg-accent-soft"
  >
    {mark}
    <span className="min-w-0">
      <span className="block truncate text-sm font-medium">{title}</span>
      <span className="block truncate text-xs text-muted tabular-nums">{detail}</span>
    </span>
  </button>
);
