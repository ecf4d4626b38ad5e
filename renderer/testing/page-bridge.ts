import { createApi } from "../../src/shared/bridge/index.ts";

// Runs in the page before its own scripts, where the app's preload would.

type Listener = (payload: unknown) => void;
declare const scriptedPlatform: string;
declare const scriptedRequest: (
  channel: string,
  args: unknown[],
) => Promise<{ result: unknown } | { error: string }>;

const listeners = new Map<string, Set<Listener>>();

const api = createApi({
  platform: scriptedPlatform,
  request: async (channel, args) => {
    const answer = await scriptedRequest(channel, args);
    if ("error" in answer) throw new Error(answer.error);
    return answer.result;
  },
  on: (channel, listener) => {
    const all = listeners.get(channel) ?? new Set();
    listeners.set(channel, all.add(listener));
    return () => all.delete(listener);
  },
  pathForFile: async (file) => `/dropped/${(file as File).name}`,
});
Object.assign(globalThis, {
  api,
  scriptedPush: (channel: string, payload: unknown) => {
    for (const listener of [...(listeners.get(channel) ?? [])]) listener(payload);
  },
});
