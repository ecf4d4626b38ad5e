import { TriangleAlert } from "lucide-react";
import { Component, StrictMode, type ReactNode } from "react";
import { createRoot } from "react-dom/client";
import { errorText } from "../src/shared/base/errors.ts";
import {
  Button,
  EmptyState,
  setUpDoubleClicks,
  setUpFinger,
  setUpUndo,
  ThemeProvider,
  Toaster,
  TooltipProvider,
} from "./shell/kit/index.ts";
import "./styles/index.css";

/** Shows a screen with what every page has around it: the theme, the tooltips' shared delay and the notices. */
export function showPage(screen: ReactNode) {
  // "Select all" outside a text would mean the whole page.
  addEventListener("selectstart", (event) => event.target === document.body && event.preventDefault());
  setUpUndo();
  setUpDoubleClicks();
  setUpFinger();
  // Caught or not, a fault is reported.
  createRoot(document.getElementById("root")!, { onCaughtError: reportError }).render(
    <StrictMode>
      <ThemeProvider>
        <TooltipProvider>
          <FaultBoundary>{screen}</FaultBoundary>
          <Toaster />
        </TooltipProvider>
      </ThemeProvider>
    </StrictMode>,
  );
}

/** A fault that nobody else has caught would leave the window empty. */
class FaultBoundary extends Component<{ children: ReactNode }, { fault?: string }> {
  override state: { fault?: string } = {};

  static getDerivedStateFromError(error: unknown) {
    return { fault: errorText(error) };
  }

  override render() {
    const { fault } = this.state;
    if (fault === undefined) return this.props.children;
    return (
      <EmptyState
        icon={<TriangleAlert />}
        title="Something went wrong in this window"
        actions={
          <Button variant="solid" onClick={() => location.reload()}>
            Reload
          </Button>
        }
      >
        <span className="select-text">{fault}</span>
      </EmptyState>
    );
  }
}
