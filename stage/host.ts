import { HEARTBEAT_MS, STAGE_INIT, type HostMessage, type StageReply } from "../src/shared/stage-protocol.ts";

let port: MessagePort | undefined;

/** Tells the editor. Without one, as in render mode, nothing is said. */
export const post = (message: StageReply): void => port?.postMessage(message);

/**
 * Takes the port that the framing page hands in. Only that page is listened to: a component could otherwise
 * put itself between the two.
 */
export function listenToHost(handle: (message: HostMessage) => void): void {
  window.addEventListener("message", (event: MessageEvent) => {
    const [handed] = event.ports;
    if (event.source !== window.parent || window.parent === window) return;
    if (event.data?.type !== STAGE_INIT || !handed) return;
    port = handed;
    port.onmessage = ({ data }) => handle(data);
    post({ type: "ready" });
  });
  // A component that never comes to its end stops this too: that is how the editor notices.
  setInterval(() => post({ type: "heartbeat" }), HEARTBEAT_MS);
}
