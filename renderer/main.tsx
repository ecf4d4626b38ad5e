import { AppLogo, Spinner } from "./kit/index.ts";
import { showPage } from "./page.tsx";

/** Until the account and the window's workspace are known. */
const StartupScreen = () => (
  <main className="grid h-full place-content-center justify-items-center gap-5 text-muted">
    <AppLogo size={44} />
    <Spinner />
  </main>
);

showPage(<StartupScreen />);
