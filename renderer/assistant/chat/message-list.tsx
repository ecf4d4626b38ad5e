import { Pencil } from "lucide-react";
import { memo, useDeferredValue, useState, useSyncExternalStore } from "react";
import type { ChatMessage } from "../../../src/shared/assistant/chat.ts";
import { clockTime } from "../../../src/shared/base/times.ts";
import { Button, classes, CopyButton, IconButton } from "../../shell/kit/index.ts";
import { useStore } from "../../store.ts";
import { MessageAttachments } from "../composer/attachments.tsx";
import { MessageReferences } from "../composer/mentions.tsx";
import type { Conversation } from "../conversation/conversation.ts";
import { promptOf, quietWhileBusy, textOf } from "../conversation/messages.ts";
import { AssistantErrorLine } from "../errors/error-line.tsx";
import { useLinks } from "../messages/links.tsx";
import { MessageParts } from "../messages/message-parts.tsx";
import { Shimmer, STOPPED_TEXT } from "../messages/status-lines.tsx";
import { EmptyChat } from "../panel/empty-chat.tsx";
import { composerRequests } from "../requests.ts";

/** Of a long conversation, so many of the latest messages are drawn first; the earlier ones follow without blocking. */
const FIRST_DRAWN = 16;

interface MessageListProps {
  conversation: Conversation;
  /** The id of the message that is being edited. */
  editing: string | null;
  onEdit: (message: ChatMessage) => void;
  onOpenMenu: () => void;
}

export function MessageList({ conversation, editing, onEdit, onOpenMenu }: MessageListProps) {
  const messages = useStore(conversation.transcript);
  const { status, error, isCutShort } = useStore(conversation);
  const [heldBack] = useState(Math.max(0, messages.length - FIRST_DRAWN));
  const first = useDeferredValue(0, heldBack);
  const busy = status !== "ready";
  if (messages.length === 0) return <EmptyChat onPrompt={composerRequests.request} onMore={onOpenMenu} />;

  return (
    <>
      {messages.slice(first).map((message) => {
        const isLast = message === messages.at(-1);
        return message.role === "user" ? (
          <UserMessage
            key={message.id}
            message={message}
            editing={message.id === editing}
            conversation={conversation}
            onEdit={onEdit}
          />
        ) : (
          <MessageParts
            key={message.id}
            message={message}
            isLast={isLast}
            status={isLast ? status : "ready"}
            onApproval={conversation.approve}
            onAnswer={conversation.answer}
          />
        );
      })}
      {busy && quietWhileBusy(messages) && <Shimmer>Working…</Shimmer>}
      {error && <AssistantErrorLine report={error} onRetry={conversation.retryLast} />}
      {isCutShort && !error && (
        <div className="flex items-center justify-between text-sm text-muted">
          {STOPPED_TEXT}
          <Button size="sm" onClick={conversation.retryLast}>
            Try again
          </Button>
        </div>
      )}
    </>
  );
}

interface UserMessageProps {
  message: ChatMessage;
  editing: boolean;
  conversation: Conversation;
  onEdit: (message: ChatMessage) => void;
}

const UserMessage = memo(function UserMessage({ message, editing, conversation, onEdit }: UserMessageProps) {
  const { preview } = useLinks();
  const { text, attachments, references } = promptOf(message.parts);
  const sentAt = clockTime(textOf(message.metadata?.createdAt));
  return (
    <article aria-label="Your message" className="group flex flex-col items-end">
      <div className="flex max-w-[85%] flex-col items-end gap-1.5">
        <MessageReferences references={references} />
        <MessageAttachments attachments={attachments} onPreview={preview} />
        {text && (
          <p
            className={classes(
              "max-w-full rounded-xl rounded-br-sm px-3 py-2 wrap-anywhere whitespace-pre-wrap select-text",
              editing ? "bg-accent-soft ring-1 ring-accent-line" : "bg-press",
            )}
          >
            {text}
          </p>
        )}
      </div>
      <div className="-mb-2 flex h-7 items-center gap-1.5">
        <span
          className={classes(
            "flex transition-opacity group-focus-within:opacity-100 group-hover:opacity-100",
            !editing && "opacity-unhovered",
          )}
        >
          {text && <CopyButton text={text} label="Copy message" tooltip="Copy" />}
          <EditButton conversation={conversation} editing={editing} onClick={() => onEdit(message)} />
        </span>
        {sentAt && <time className="text-2xs text-faint tabular-nums">{sentAt}</time>}
      </div>
    </article>
  );
});

/** Follows the turn by itself, so that its start and end redraw no message. */
function EditButton({
  conversation,
  editing,
  onClick,
}: {
  conversation: Conversation;
  editing: boolean;
  onClick: () => void;
}) {
  const busy = useSyncExternalStore(conversation.subscribe, () => conversation.state.status !== "ready");
  return (
    <IconButton
      size="sm"
      label="Edit message"
      tooltip="Edit and send again"
      icon={<Pencil />}
      pressed={editing}
      disabled={busy}
      className={editing ? undefined : "text-muted"}
      onClick={onClick}
    />
  );
}
