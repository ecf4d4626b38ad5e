import { Component, memo, type ReactNode } from "react";
import type { ChatMessage } from "../../../src/shared/assistant/chat.ts";
import { ApprovalCard, isApprovalOutput } from "../cards/approval-card.tsx";
import { QuestionCard } from "../cards/question-card.tsx";
import type { Conversation, ConversationState } from "../conversation/conversation.ts";
import {
  approvalOf,
  isQuestion,
  isRunning,
  isStepAnswered,
  isToolPart,
  textOf,
  type Part,
} from "../conversation/messages.ts";
import { Markdown } from "./markdown.tsx";
import {
  CutOffLine,
  ProcedureLine,
  Shimmer,
  StatusLine,
  STOPPED_TEXT,
  ThinkingLine,
} from "./status-lines.tsx";
import { ToolActivity } from "./tool-activity.tsx";

interface Answering {
  /** Questions and deletions can be answered only in the last message. */
  isLast: boolean;
  onApproval: Conversation["approve"];
  onAnswer: Conversation["answer"];
}

interface MessagePartsProps extends Answering {
  message: ChatMessage;
  /** Of the turn that is writing this message; "ready" when none is. */
  status: ConversationState["status"];
}

/** One message of the assistant, also while it is being written. */
export const MessageParts = memo(function MessageParts({ message, status, ...answering }: MessagePartsProps) {
  const { parts } = message;
  const isOver = status === "ready" && (!answering.isLast || isStepAnswered([message]));
  const isActive = (part: Part) => {
    if (isToolPart(part)) return status !== "ready" && isRunning(part);
    return (
      status === "streaming" &&
      (part.state === undefined ? part === parts.at(-1) : part.state === "streaming")
    );
  };
  const showsSomething = parts.some(
    (part) => isToolPart(part) || part.type === "text" || part.type === "reasoning",
  );
  return (
    <article aria-label="Assistant's message" className="flex flex-col gap-1.5 empty:hidden">
      {parts.map((part, index) => (
        <GuardedPart
          key={index}
          part={isOver ? failIfNeverRun(part) : part}
          active={isActive(part)}
          {...answering}
        />
      ))}
      {status === "streaming" && !showsSomething && <Shimmer>Thinking…</Shimmer>}
    </article>
  );
});

/** An approved deletion whose turn didn't get to it must not read as done. */
const failIfNeverRun = (part: Part): Part =>
  part.state === "approval-responded" && approvalOf(part).approved
    ? { ...part, state: "output-error", errorText: STOPPED_TEXT }
    : part;

interface PartProps extends Answering {
  part: Part;
  /** It is being written or run at this moment. Its state alone doesn't tell: a stopped turn leaves that as it was. */
  active: boolean;
}

const GuardedPart = memo(function GuardedPart(props: PartProps) {
  return (
    <PartBoundary part={props.part}>
      <PartView {...props} />
    </PartBoundary>
  );
});

function PartView({ part, active, isLast, onApproval, onAnswer }: PartProps) {
  if (part.type === "text")
    return textOf(part.text) && <Markdown text={textOf(part.text)} growing={active} />;
  if (part.type === "reasoning") return <ThinkingLine thinking={active} />;
  if (part.type === "data-procedures") return <ProcedureLine data={part.data} />;
  if (part.type === "data-cut-off") return <CutOffLine />;
  if (isQuestion(part))
    return <QuestionCard part={part} active={active} interactive={isLast} onAnswer={onAnswer} />;
  if (
    part.type === "tool-request_approval" &&
    part.state === "output-available" &&
    isApprovalOutput(part.output)
  ) {
    return <ApprovalCard output={part.output} />;
  }
  return (
    isToolPart(part) && (
      <ToolActivity part={part} active={active} onApproval={isLast ? onApproval : undefined} />
    )
  );
}

/** Keeps a part that can't be drawn from taking the conversation with it, and tries again when the part changes. */
class PartBoundary extends Component<{ part: Part; children: ReactNode }, { part?: Part; failed?: boolean }> {
  override state: { part?: Part; failed?: boolean } = {};

  static getDerivedStateFromError() {
    return { failed: true };
  }

  static getDerivedStateFromProps({ part }: { part: Part }, state: { part?: Part }) {
    return part === state.part ? null : { part, failed: false };
  }

  override render() {
    return this.state.failed ? (
      <StatusLine status="failed">This part can't be shown.</StatusLine>
    ) : (
      this.props.children
    );
  }
}
