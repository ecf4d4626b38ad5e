import { TriangleAlert } from "lucide-react";
import { Component, type ReactNode } from "react";
import { Button } from "../../shell/kit/index.ts";

/** Keeps a fault of the studio from taking the rest of the page with it. */
export class StudioErrorBoundary extends Component<{ children: ReactNode }, { error: Error | null }> {
  override state = { error: null as Error | null };

  static getDerivedStateFromError(error: unknown) {
    return { error: error instanceof Error ? error : new Error(String(error)) };
  }

  override render() {
    const { error } = this.state;
    if (!error) return this.props.children;
    return (
      <div
        role="alert"
        className="flex min-h-0 flex-1 flex-col items-center justify-center gap-3 bg-sunken p-10 text-center"
      >
        <TriangleAlert size={28} strokeWidth={1.5} className="text-warning-ink" />
        <p className="max-w-[60ch] text-base text-pretty text-muted select-text">
          {`The studio hit an unexpected error: ${error.message}`}
        </p>
        <Button onClick={() => this.setState({ error: null })}>Try again</Button>
      </div>
    );
  }
}
