import { LoaderCircle } from "lucide-react";
import type { ReactNode } from "react";

export const Spinner = ({ size = 16 }: { size?: number }) => (
  <LoaderCircle role="status" aria-label="Loading" size={size} className="kit-turn shrink-0" />
);

/** Fills its container with one quiet thing, such as a spinner or a sentence. */
export const Centered = ({ children }: { children: ReactNode }) => (
  <div className="flex h-full min-h-80 flex-col items-center justify-center gap-3 p-10 text-center text-base text-muted">
    {children}
  </div>
);
