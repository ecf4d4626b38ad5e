import { createContext, use, useEffect, useMemo, useState, type ReactNode } from "react";
import type { ToolDecision } from "../../../src/shared/assistant/chat.ts";
import { api } from "../../api.ts";

interface Decisions {
  /** By tool call id. */
  decisions: Record<string, ToolDecision>;
  decide: (toolCallId: string, decision: ToolDecision) => void;
}

const DecisionsContext = createContext<Decisions>({ decisions: {}, decide: () => {} });

/** Holds the decisions of one conversation for its cards; another conversation needs another provider. */
export function ToolDecisionsProvider({
  conversationId,
  children,
}: {
  conversationId: string;
  children: ReactNode;
}) {
  const [decisions, setDecisions] = useState<Decisions["decisions"]>({});
  useEffect(() => {
    api.chat.toolDecisions(conversationId).then(
      // What was decided meanwhile is newer.
      (stored) => setDecisions((now) => ({ ...stored, ...now })),
      () => {},
    );
  }, [conversationId]);

  const value = useMemo(
    (): Decisions => ({
      decisions,
      decide(toolCallId, decision) {
        setDecisions((now) => ({ ...now, [toolCallId]: decision }));
        api.chat.setToolDecision(conversationId, toolCallId, decision).catch(console.error);
      },
    }),
    [conversationId, decisions],
  );
  return <DecisionsContext value={value}>{children}</DecisionsContext>;
}

/** Returns the decision about one call, if any, and the function that records a new one as of now. */
export function useToolDecision(toolCallId: string) {
  const { decisions, decide } = use(DecisionsContext);
  const record = (decision: Omit<ToolDecision, "at">) =>
    decide(toolCallId, { ...decision, at: new Date().toISOString() });
  return [decisions[toolCallId], record] as const;
}
