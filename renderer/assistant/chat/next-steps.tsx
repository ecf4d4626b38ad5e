import {
  AudioLines,
  ChevronRight,
  ClipboardList,
  Clock,
  FileText,
  Image,
  LayoutGrid,
  LayoutPanelTop,
  Lightbulb,
  ListChecks,
  MessageSquareText,
  Palette,
  Pencil,
  X,
  type LucideIcon,
} from "lucide-react";
import { useEffect, useEffectEvent, useState } from "react";
import type { NextStep } from "../../../src/shared/assistant/chat.ts";
import { api } from "../../api.ts";
import { classes, IconButton } from "../../shell/kit/index.ts";
import { LatestRequest } from "../../store.ts";
import type { Conversation } from "../conversation/conversation.ts";
import { cached, remember } from "./next-steps-cache.ts";

const ICONS: Record<NextStep["icon"], LucideIcon> = {
  build: LayoutGrid,
  timing: Clock,
  question: MessageSquareText,
  media: Image,
  script: FileText,
  storyboard: LayoutPanelTop,
  brief: ClipboardList,
  check: ListChecks,
  edit: Pencil,
  voice: AudioLines,
  style: Palette,
};

interface NextStepsProps {
  conversation: Conversation;
  /** The reply to suggest steps for. Another one needs another view. */
  lastAssistantId: string | null;
  /** Steps are asked for only then, or when the user turns them on: an old reply shows what is cached. */
  justFinished: boolean;
  onPick: (prompt: string) => void;
}

/** Up to three messages that the user might send next. */
export function NextSteps({ conversation, lastAssistantId, justFinished, onPick }: NextStepsProps) {
  const conversationId = conversation.id;
  /** Null until the setting has been read. */
  const [shown, setShown] = useState<"off" | "loading" | NextStep[] | null>(null);
  const [requests] = useState(() => new LatestRequest());

  const decide = async (isOn: boolean, mayAsk: boolean) => {
    const isLatest = requests.start();
    if (!isOn) return setShown("off");
    const known = lastAssistantId === null ? [] : cached(conversationId, lastAssistantId);
    if (known || !mayAsk) return setShown(known ?? []);
    setShown("loading");
    const { video, view } = conversation.replyContext;
    const steps = await api.chat.nextSteps({ conversationId, video, view }).catch(() => null);
    if (!isLatest()) return;
    if (steps) remember(conversationId, lastAssistantId!, steps);
    setShown(steps ?? []);
  };
  const turn = (suggestNextSteps: boolean) => {
    api.app.updateSettings({ suggestNextSteps }).catch(console.error);
    void decide(suggestNextSteps, true);
  };

  const onSetting = useEffectEvent((isOn: boolean) => void decide(isOn, justFinished));
  useEffect(() => {
    let isShown = true;
    api.app
      .getSettings()
      .then(({ suggestNextSteps }) => isShown && onSetting(suggestNextSteps !== false), console.error);
    return () => {
      isShown = false;
    };
  }, []);

  if (shown === "off") {
    return (
      <IconButton
        size="sm"
        label="Show suggested next steps"
        icon={<Lightbulb />}
        className="-my-1 self-end text-muted"
        onClick={() => turn(true)}
      />
    );
  }
  if (!shown?.length) return null;
  return (
    <section aria-label="Suggested next steps" className="@container shrink-0">
      <header className="mb-1 flex items-center gap-1.5 pl-1 text-xs font-medium text-muted">
        <Lightbulb size={14} />
        <span className="flex-1">Suggested next steps</span>
        <IconButton
          size="sm"
          label="Hide suggested next steps"
          tooltip="Hide and stop suggesting"
          icon={<X />}
          className="text-muted"
          onClick={() => turn(false)}
        />
      </header>
      <div className="grid grid-cols-3 gap-1.5">
        {shown === "loading"
          ? [0, 1, 2].map((index) => <SkeletonCard key={index} />)
          : shown.map((step, index) => (
              <StepCard key={index} step={step} primary={index === 0} onPick={onPick} />
            ))}
      </div>
    </section>
  );
}

const CARD = "flex min-h-17 flex-col gap-1 rounded-lg border p-2 @lg:flex-row @lg:gap-2";

function StepCard({
  step,
  primary,
  onPick,
}: {
  step: NextStep;
  primary: boolean;
  onPick: (prompt: string) => void;
}) {
  const Icon = Object.hasOwn(ICONS, step.icon) ? ICONS[step.icon] : ICONS.question;
  return (
    <button
      type="button"
      title={step.prompt}
      onClick={() => onPick(step.prompt)}
      className={classes(
        CARD,
        "text-left transition-colors",
        primary
          ? "border-accent-line bg-accent-soft hover:border-accent"
          : "border-line bg-raised hover:border-faint",
      )}
    >
      <Icon size={15} className={classes("shrink-0", primary ? "text-accent-ink" : "text-muted")} />
      <span className="min-w-0 flex-1 break-words">
        <span className="line-clamp-2 text-xs font-medium">{step.title}</span>
        {step.detail && (
          <span className="mt-0.5 hidden text-2xs text-muted @lg:line-clamp-2">{step.detail}</span>
        )}
      </span>
      <ChevronRight size={14} className="hidden shrink-0 self-center text-faint @lg:block" />
    </button>
  );
}

const SkeletonCard = () => (
  <div aria-hidden className={classes(CARD, "border-line bg-raised motion-safe:*:animate-pulse")}>
    <span className="size-4 shrink-0 rounded-xs bg-press" />
    <span className="flex flex-1 flex-col gap-1.5 pt-0.5">
      <span className="h-2.5 w-4/5 rounded-full bg-press" />
      <span className="h-2.5 w-1/2 rounded-full bg-hover" />
    </span>
  </div>
);
