import { NamedListeners } from "../../src/shared/base/listeners.ts";
import { createApi } from "../../src/shared/bridge/index.ts";

// Runs in the page before its own scripts, where the app's preload would.

declare const scriptedPlatform: string;
declare const scriptedRequest: (
  channel: string,
  args: unknown[],
) => Promise<{ result: unknown } | { error: string }>;

const listeners = new NamedListeners<string, [payload: unknown]>();

const api = createApi({
  platform: scriptedPlatform,
  request: async (channel, args) => {
    const answer = await scriptedRequest(channel, args);
    if ("error" in answer) throw new Error(answer.error);
    return answer.result;
  },
  on: (channel, listener) => listeners.subscribe(channel, listener),
  pathForFile: async (file) => `/dropped/${(file as File).name}`,
});
Object.assign(globalThis, {
  api,
  scriptedPush: (channel: string, payload: unknown) => listeners.emit(channel, payload),
});
