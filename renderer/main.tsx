import { lazy, Suspense } from "react";
import { App } from "./shell/app/app.tsx";
import { viewFromHash, type Route } from "./shell/app/route.ts";
import { StartupScreen } from "./shell/app/startup-screen.tsx";
import { showPage } from "./page.tsx";

const AboutWindow = lazy(async () => ({
  default: (await import("./shell/app/about/about-window.tsx")).AboutWindow,
}));
const NarrationWindow = lazy(async () => ({
  default: (await import("./narration/index.ts")).NarrationWindow,
}));

function screenFor(route: Route) {
  if (route.view === "about") return <AboutWindow />;
  if (route.view === "narration") return <NarrationWindow slug={route.slug} sectionId={route.sectionId} />;
  return <App />;
}

showPage(<Suspense fallback={<StartupScreen />}>{screenFor(viewFromHash())}</Suspense>);
