import { ChevronLeft } from "lucide-react";
import { Button } from "../../../shell/kit/index.ts";

/** Over the picture while only a part of the video is shown. */
export const FocusModeBar = ({ title, onBack }: { title: string; onBack: () => void }) => (
  <div className="pointer-events-none absolute inset-x-3 top-2 grid grid-cols-[1fr_auto_1fr] items-start gap-3">
    <Button
      size="sm"
      icon={<ChevronLeft />}
      onClick={onBack}
      className="pointer-events-auto mt-1.5 justify-self-start"
    >
      Back
    </Button>
    <div className="max-w-full min-w-0 rounded-lg bg-raised/85 px-3 py-1 text-center shadow-low backdrop-blur-sm">
      <p className="text-2xs text-muted">Focus mode</p>
      {title && <p className="truncate text-sm font-medium">{title}</p>}
    </div>
  </div>
);
