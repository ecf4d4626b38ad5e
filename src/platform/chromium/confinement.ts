/** What keeps every browser of the app inside its sandbox, and from talking to anybody on its own. */
import type { Chromium } from "./devtools.ts";

/** Browsers refuse this port before they look anything up. */
const NOWHERE = "https://localhost:1";

/** For `--disable-features`, of which only the last counts. */
export const DISABLED_FEATURES = [
  // These ask the browser's maker.
  "NetworkTimeServiceQuerying,AutofillServerCommunication,OptimizationHints,Translate",
  "GlobalMediaControls,MediaRouter,CalculateNativeWinOcclusion",
  // Pages for an address bar's suggestions, which are loaded with every window and cost more than its own page.
  "WebUIOmniboxPopup,WebUIOmniboxAimPopup",
].join();

export const CONFINEMENT_SWITCHES: readonly string[] = [
  "--disable-sync",
  "--disable-background-networking",
  "--disable-component-update",
  "--disable-domain-reliability",
  `--disable-features=${DISABLED_FEATURES}`,
  // These services have no switch that turns them off, only one for their address.
  `--gaia-url=${NOWHERE}`,
  `--component-updater=url-source=${NOWHERE}`,
  `--gcm-checkin-url=${NOWHERE}`,
  // For a browser that ignores "connection-allowlist". The windowless build knows the switch by its second name.
  "--webrtc-ip-handling-policy=disable_non_proxied_udp",
  "--force-webrtc-ip-handling-policy=disable_non_proxied_udp",
  // No profile holds passwords, so nobody has to be asked for the key store's.
  "--password-store=basic",
  "--use-mock-keychain",
  // The sandbox doesn't work for root. For everybody else it stays on.
  ...(process.getuid?.() === 0 ? ["--no-sandbox"] : []),
];

/** Says what to install, when a browser has ended because the system gives it no sandbox. */
export function sandboxFailure(chromium: Chromium): Error | undefined {
  if (!/No usable sandbox|SUID sandbox helper/.test(chromium.complaints())) return undefined;
  return new Error(
    'Chromium finds no sandbox on this system, and Ostrel doesn\'t run without one. Install the package "chromium-sandbox", or allow unprivileged user namespaces, and start again.',
  );
}
