import type { AppWindow } from "../../platform/contract.ts";
import type { EventChannel, Events } from "../../shared/bridge/index.ts";

/** Tells a window's page something. A window that has closed hears nothing. */
export function send<Channel extends EventChannel>(
  window: AppWindow,
  channel: Channel,
  payload: Events[Channel],
): void {
  window.send(channel, payload);
}

export function sendToAll<Channel extends EventChannel>(
  windows: Iterable<AppWindow>,
  channel: Channel,
  payload: Events[Channel],
): void {
  for (const window of windows) send(window, channel, payload);
}
