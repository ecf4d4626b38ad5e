import { WandSparkles } from "lucide-react";
import type { ReactNode } from "react";
import "./generating.css";

/** Says that the assistant is writing a stage. */
export const GeneratingNotice = ({ title, children }: { title: string; children: ReactNode }) => (
  <div role="status" className="flex items-start gap-3 rounded-lg bg-accent-soft px-4 py-3">
    <WandSparkles size={18} className="mt-0.5 shrink-0 animate-pulse text-accent-ink" />
    <div>
      <p className="generating-words text-base font-medium">{title}</p>
      <p className="text-sm text-muted">{children}</p>
    </div>
  </div>
);
