import { useSyncExternalStore } from "react";

/**
 * How the page's views reach the assistant without holding the chat: they post what it should do, and the chat
 * takes it as soon as it can.
 */
export interface AssistantRequest {
  text: string;
  /** The document that its turn must follow. */
  procedure?: string;
}

/** "queued": a request waits and nothing runs. */
export type AssistantActivity = "idle" | "queued" | "running";

type Listener = () => void;
let pending: AssistantRequest | null = null;
let busy = false;
const requestListeners = new Set<Listener>();
const activityListeners = new Set<Listener>();

const tell = (listeners: Set<Listener>) => {
  for (const listener of [...listeners]) listener();
};
const subscribeTo = (listeners: Set<Listener>) => (listener: Listener) => {
  listeners.add(listener);
  return () => void listeners.delete(listener);
};

/** A newer request takes the place of one that still waits. */
export function requestAssistantMessage({ text, procedure }: AssistantRequest): void {
  const trimmed = text.trim();
  if (!trimmed) return;
  pending = { text: trimmed, procedure };
  tell(activityListeners);
  tell(requestListeners);
}

/** For whoever sends the request on. It counts as running from here, before its turn has begun. */
export function takeAssistantMessage(): AssistantRequest | null {
  const taken = pending;
  pending = null;
  if (taken) {
    busy = true;
    tell(activityListeners);
  }
  return taken;
}

export const subscribeAssistantMessage = subscribeTo(requestListeners);

export function setAssistantBusy(now: boolean): void {
  if (now === busy) return;
  busy = now;
  tell(activityListeners);
}

export const getActivity = (): AssistantActivity => (busy ? "running" : pending ? "queued" : "idle");
export const subscribeActivity = subscribeTo(activityListeners);
export const useAssistantActivity = () => useSyncExternalStore(subscribeActivity, getActivity);

/**
 * Hands a value from one part of the page to another, which may not be there yet: the last value waits for it.
 * Whoever receives takes once, then subscribes.
 */
export function channel<Value>() {
  let waiting: Value | null = null;
  const listeners = new Set<(value: Value) => void>();
  return {
    request(value: Value): void {
      if (listeners.size === 0) waiting = value;
      for (const listener of [...listeners]) listener(value);
    },
    take(): Value | null {
      const taken = waiting;
      waiting = null;
      return taken;
    },
    subscribe(listener: (value: Value) => void) {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
  };
}

/** Opens a component, by its path, in the Components tab. */
export const componentRequests = channel<string>();
/** Puts a text into the chat's composer, in place of what is there. */
export const composerRequests = channel<string>();
/** Unfolds the plan. */
export const planOpenRequests = channel<true>();
