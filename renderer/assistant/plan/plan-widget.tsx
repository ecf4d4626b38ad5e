import { ChevronDown } from "lucide-react";
import { useEffect, useEffectEvent, useRef, useState } from "react";
import { planProgress, type Plan } from "../../../src/shared/assistant/plans.ts";
import { api } from "../../api.ts";
import { recallText, rememberText } from "../../local-storage.ts";
import { Button, classes, ConfirmDialog, toastError, type Confirmation } from "../../shell/kit/index.ts";
import { planOpenRequests } from "../requests.ts";
import { ProgressRing } from "./progress-ring.tsx";
import { StepRow } from "./step-row.tsx";

const keyOf = (conversationId: string) => `ostrel.plan-expanded:${conversationId}`;
/** The conversation's plan as it stands, unless it was dismissed. */
function usePlan(conversationId: string): Plan | null {
  const [plan, setPlan] = useState<Plan | null>(null);
  useEffect(() => {
    // What was pushed meanwhile is newer than this answer.
    api.plans.get(conversationId).then(
      (stored) => setPlan((pushed) => pushed ?? stored),
      () => {},
    );
    return api.plans.onChanged((changed) => changed.conversationId === conversationId && setPlan(changed));
  }, [conversationId]);
  return plan?.dismissedAt ? null : plan;
}

function statusLine(plan: Plan): string {
  const { current, blocked } = planProgress(plan);
  if (plan.status === "completed") return `Done: ${plan.title}`;
  if (plan.status === "cancelled") return plan.cancelledByUser ? "Cancelled" : `Stopped: ${plan.title}`;
  if (blocked) return `Needs you: ${blocked.title}`;
  return current ? `${current.title}…` : plan.title;
}

interface PlanWidgetProps {
  conversationId: string;
  /** Whether a turn runs. A plan stays active after a stop, for days maybe, and nothing should move then. */
  isWorking: boolean;
  onCancel: () => void;
}

/** How far the plan of one conversation has come; another conversation needs another widget. */
export function PlanWidget({ conversationId, isWorking, onCancel }: PlanWidgetProps) {
  const plan = usePlan(conversationId);
  const [expanded, setExpanded] = useState(() => recallText(keyOf(conversationId)) === "1");
  const [confirmation, setConfirmation] = useState<Confirmation | null>(null);
  const widget = useRef<HTMLElement>(null);
  const progress = plan && planProgress(plan);

  /** What the user chooses is remembered; opening by itself is not. */
  const choose = (open: boolean) => {
    setExpanded(open);
    rememberText(keyOf(conversationId), open ? "1" : "0");
  };

  const blockedId = progress?.blocked?.id;
  const [seenBlockedId, setSeenBlockedId] = useState(blockedId);
  if (blockedId !== seenBlockedId) {
    setSeenBlockedId(blockedId);
    if (blockedId) setExpanded(true);
  }

  useEffect(() => {
    const unsubscribe = planOpenRequests.subscribe(setExpanded);
    if (planOpenRequests.take()) planOpenRequests.request(true);
    return unsubscribe;
  }, []);

  const close = useEffectEvent(() => choose(false));
  const closesFromOutside = expanded && plan !== null && !confirmation;
  useEffect(() => {
    if (!closesFromOutside) return;
    const listening = new AbortController();
    const options = { capture: true, signal: listening.signal };
    addEventListener(
      "pointerdown",
      ({ target }) => widget.current?.contains(target as Node) || close(),
      options,
    );
    addEventListener("keydown", ({ key }) => key === "Escape" && close(), options);
    return () => listening.abort();
  }, [closesFromOutside]);

  if (!plan || !progress) return null;
  const { done, total, blocked } = progress;
  const isActive = plan.status === "active";
  const state = isActive && blocked ? "blocked" : plan.status;

  const askToCancel = () =>
    setConfirmation({
      title: "Cancel this plan?",
      description: "The assistant stops now and won't carry on with it.",
      confirm: "Cancel plan",
      run() {
        onCancel();
        return api.plans.cancel(conversationId).catch(toastError);
      },
    });

  return (
    <section ref={widget} aria-label="Plan" className="relative z-20 shrink-0 border-b border-line">
      <button
        type="button"
        aria-expanded={expanded}
        onClick={() => choose(!expanded)}
        className="flex w-full items-center gap-3 px-4 py-2 text-left -outline-offset-2 transition-colors hover:bg-hover"
      >
        <ProgressRing done={done} total={total} state={state} />
        <span className="min-w-0 flex-1">
          <span className="block truncate text-sm font-semibold tabular-nums">
            {`${done} of ${total}`}
            {isActive && <span className="font-normal">{` · ${plan.title}`}</span>}
          </span>
          <span
            className={classes(
              "block truncate text-xs",
              state === "blocked" ? "text-warning-ink" : "text-muted",
            )}
          >
            {statusLine(plan)}
          </span>
        </span>
        <ChevronDown
          size={16}
          className={classes("shrink-0 text-muted transition-transform", expanded && "rotate-180")}
        />
      </button>
      {state === "active" && isWorking && (
        <div aria-hidden className="absolute inset-x-0 -bottom-px h-px overflow-hidden motion-reduce:hidden">
          <div className="kit-sweep h-full w-1/3 bg-accent" />
        </div>
      )}
      {expanded && (
        <div className="absolute inset-x-2 top-full mt-1.5 flex max-h-[60vh] flex-col gap-1.5 overflow-y-auto rounded-lg bg-raised p-2 shadow-menu">
          {plan.goal && (
            <p className="px-2 pt-1 text-xs text-muted select-text">
              <span className="font-medium text-ink">Goal:</span> {plan.goal}
            </p>
          )}
          <ol className="flex flex-col gap-0.5">
            {plan.steps.map((step) => (
              <StepRow key={step.id} step={step} />
            ))}
          </ol>
          <Button
            size="sm"
            className="self-end"
            onClick={isActive ? askToCancel : () => api.plans.dismiss(conversationId).catch(toastError)}
          >
            {isActive ? "Cancel plan" : "Dismiss"}
          </Button>
        </div>
      )}
      <ConfirmDialog confirmation={confirmation} onClose={() => setConfirmation(null)} />
    </section>
  );
}
