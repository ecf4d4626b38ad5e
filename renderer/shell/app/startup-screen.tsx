import { AppLogo, AppMenuButton, Spinner } from "../kit/index.ts";

/** Until there is something to show. */
export const StartupScreen = () => (
  <main className="grid h-full place-content-center justify-items-center gap-5 text-muted">
    <div className="window-handle pointer-events-none absolute inset-x-0 top-0 h-13" />
    <AppMenuButton corner />
    <AppLogo size={44} />
    <div className="kit-late">
      <Spinner />
    </div>
  </main>
);
