import { useState, type ReactNode } from "react";
import type { BackgroundEffect } from "../../../../src/shared/background.ts";
import { ipcErrorMessage } from "../../../api.ts";
import { bringIntoView } from "../../../shell/kit/index.ts";
import type { ChangeDraft } from "../editor/draft-history.ts";

/** What the panel and its sections work on. None of them keeps an effect of its own. */
export interface PanelProps {
  slug: string;
  /** The footage's path in the workspace. */
  src: string;
  effect: BackgroundEffect;
  onChange: ChangeDraft;
  /** Where the editor stands in the footage, in seconds. */
  time: number;
  onSeek: (seconds: number) => void;
}

export const formatPercent = (value: number) => `${Math.round(value)}%`;

/** Runs requests and keeps the text of a failure, until the next attempt begins. */
export function useAttempt() {
  const [error, setError] = useState<string | null>(null);
  const attempt = async (work: () => Promise<void>) => {
    setError(null);
    await work().catch((failure: unknown) => setError(ipcErrorMessage(failure)));
  };
  return { error, attempt };
}

export const Caption = ({ children }: { children: ReactNode }) => (
  <h3 className="flex h-6 items-center text-2xs font-semibold text-muted">{children}</h3>
);

export const Hint = ({ children }: { children: ReactNode }) => (
  <p className="text-2xs text-pretty text-muted">{children}</p>
);

export const ErrorText = ({ children }: { children: string | null }) =>
  children && (
    <p ref={bringIntoView} role="alert" className="text-2xs break-words text-danger-ink select-text">
      {children}
    </p>
  );
