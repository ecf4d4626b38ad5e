import { StrictMode, type ReactNode } from "react";
import { createRoot } from "react-dom/client";
import { ThemeProvider, Toaster, TooltipProvider } from "./kit/index.ts";
import "./styles/index.css";

/** Shows a screen with what every page has around it: the theme, the tooltips' shared delay and the notices. */
export function showPage(screen: ReactNode) {
  createRoot(document.getElementById("root")!).render(
    <StrictMode>
      <ThemeProvider>
        <TooltipProvider>
          {screen}
          <Toaster />
        </TooltipProvider>
      </ThemeProvider>
    </StrictMode>,
  );
}
