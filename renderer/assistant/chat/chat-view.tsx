import { AtSign, Paperclip, Pencil } from "lucide-react";
import { useEffect, useRef, useState, useSyncExternalStore, type ReactNode } from "react";
import { api } from "../../api.ts";
import { Banner, Button } from "../../shell/kit/index.ts";
import { useStore } from "../../store.ts";
import { ToolDecisionsProvider } from "../cards/tool-decisions.tsx";
import { Composer, focusComposer } from "../composer/composer.tsx";
import { Conversation } from "../conversation/conversation.ts";
import { useFileDrop, useReferenceDrop } from "../dragging.ts";
import { LinkProvider } from "../messages/links.tsx";
import type { Session } from "../panel/panel-state.ts";
import { PlanWidget } from "../plan/plan-widget.tsx";
import { ReviewBar } from "../reviews/review-bar.tsx";
import { FollowingArea, type FollowingAreaHandle } from "./following-area.tsx";
import { MessageList } from "./message-list.tsx";
import { NextSteps } from "./next-steps.tsx";
import "./chat.css";

interface ChatViewProps {
  /** Another one needs another view. */
  session: Session;
  /** Called when the user writes or attaches anything. */
  onTouch: () => void;
  /** Called when the conversation has new messages. */
  onMessages: (id: string) => void;
  onOpenMenu: () => void;
}

const conversationOf = (session: Session): Conversation =>
  (session.conversation ??= new Conversation({
    ...session,
    bridge: api,
    nextFrame: (callback) => requestAnimationFrame(callback),
  }));

/** One conversation, with its plan, the changed files and the composer. */
export function ChatView({ session, onTouch, onMessages, onOpenMenu }: ChatViewProps) {
  const [conversation] = useState(() => conversationOf(session));
  const { draft } = session;
  const { status, waitsFor, replyId, justFinished } = useStore(conversation);
  const editing = useSyncExternalStore(draft.subscribe, () => draft.state.editing);
  const isEmpty = useSyncExternalStore(
    conversation.transcript.subscribe,
    () => conversation.transcript.state.length === 0,
  );
  const area = useRef<FollowingAreaHandle>(null);

  useEffect(() => {
    const ends = [
      conversation.show(),
      conversation.transcript.subscribe(() => onMessages(conversation.id)),
      draft.subscribe(onTouch),
    ];
    return () => {
      for (const end of ends) end();
    };
  }, [conversation, draft, onTouch, onMessages]);

  const files = useFileDrop({ onFiles: draft.attachFiles });
  const mentions = useReferenceDrop((reference) => {
    draft.mention(reference);
    focusComposer();
  });
  const showEnd = () => area.current?.showEnd();
  const pick = (text: string) =>
    conversation.submit({ text, attachments: [], references: [] }, conversation.replyContext) && showEnd();

  return (
    <div
      {...files.dropProps}
      {...mentions.dropProps}
      className="relative isolate flex min-h-0 flex-1 flex-col"
    >
      <PlanWidget
        conversationId={conversation.id}
        isWorking={status === "submitted" || status === "streaming"}
        onCancel={conversation.stop}
      />
      <LinkProvider>
        <FollowingArea ref={area} follows={!isEmpty}>
          <ToolDecisionsProvider conversationId={conversation.id}>
            <MessageList
              conversation={conversation}
              editing={editing}
              onEdit={draft.startEdit}
              onOpenMenu={onOpenMenu}
            />
          </ToolDecisionsProvider>
        </FollowingArea>
        {/* Reversed, so that a low window scrolls from the composer upwards. */}
        <div className="flex min-h-0 flex-col-reverse overflow-y-auto">
          <div className="flex flex-col gap-2 px-3 pt-1 pb-3">
            <ReviewBar />
            {editing !== null && (
              <Banner
                tone="accent"
                icon={<Pencil />}
                actions={
                  <Button size="sm" variant="ghost" onClick={draft.cancelEdit}>
                    Cancel
                  </Button>
                }
              >
                <span className="font-medium">Editing your message.</span> Sending replaces it and the replies
                after it.
              </Banner>
            )}
            {status === "ready" && waitsFor === null && !isEmpty && (
              <NextSteps
                key={replyId}
                conversation={conversation}
                lastAssistantId={replyId}
                justFinished={justFinished}
                onPick={pick}
              />
            )}
            <Composer conversation={conversation} draft={draft} onSent={showEnd} onOpenMenu={onOpenMenu} />
          </div>
        </div>
      </LinkProvider>
      {mentions.dragging && (
        <DropOverlay icon={<AtSign />} title="Drop to mention">
          The assistant will know which one you mean
        </DropOverlay>
      )}
      {files.dragging && (
        <DropOverlay icon={<Paperclip />} title="Drop to attach">
          Images, SVGs, audio, and video go with your next message
        </DropOverlay>
      )}
    </div>
  );
}

const DropOverlay = ({ icon, title, children }: { icon: ReactNode; title: string; children: string }) => (
  <div className="pointer-events-none absolute inset-0 z-30 bg-panel/90 p-3 backdrop-blur-sm">
    <div className="flex h-full flex-col items-center justify-center gap-1 rounded-xl border-2 border-dashed border-accent-line bg-accent-soft p-6 text-center">
      <span className="mb-1 text-accent-ink">{icon}</span>
      <p className="font-display text-md font-semibold">{title}</p>
      <p className="text-sm text-balance text-muted">{children}</p>
    </div>
  </div>
);
