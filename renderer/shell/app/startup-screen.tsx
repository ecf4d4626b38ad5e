import { AppLogo, AppMenuButton, Spinner } from "../kit/index.ts";

/** Until there is something to show. */
export const StartupScreen = ({ needsAccount }: { needsAccount?: boolean }) => (
  <main className="grid h-full place-content-center justify-items-center gap-5 text-muted">
    <div className="window-handle pointer-events-none absolute inset-x-0 top-0 h-13" />
    <AppMenuButton corner />
    <AppLogo size={44} />
    <div className="kit-late">
      <Spinner />
    </div>
    {needsAccount && (
      // Only a locked key store takes so long, and one click here hides its question behind this window.
      <p className="kit-late absolute inset-x-0 bottom-10 text-center text-sm [animation-delay:3s]">
        Your system may be asking for a password in another window.
      </p>
    )}
  </main>
);
