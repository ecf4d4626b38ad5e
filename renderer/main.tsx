import { lazy, Suspense } from "react";
import { App } from "./app/app.tsx";
import { viewFromHash, type Route } from "./app/route.ts";
import { StartupScreen } from "./app/startup-screen.tsx";
import { Centered } from "./kit/index.ts";
import { showPage } from "./page.tsx";

const AboutWindow = lazy(async () => ({ default: (await import("./about/about-window.tsx")).AboutWindow }));

function screenFor(route: Route) {
  if (route.view === "about") return <AboutWindow />;
  if (route.view === "narration") return <Centered>Recording isn't ready yet.</Centered>;
  return <App />;
}

showPage(<Suspense fallback={<StartupScreen />}>{screenFor(viewFromHash())}</Suspense>);
