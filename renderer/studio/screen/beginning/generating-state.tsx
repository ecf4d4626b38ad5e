import { GeneratingNotice } from "../../../shell/kit/index.ts";

/** While the assistant puts the first scenes together. */
export const VideoGeneratingState = () => (
  <div className="flex min-h-0 flex-1 flex-col gap-4 overflow-y-auto p-4">
    <GeneratingNotice title="Setting up scenes from the brief and the storyboard…">
      Follow along in the assistant. The timeline opens when the first scene is in place.
    </GeneratingNotice>
    <div aria-hidden className="flex min-h-0 flex-1 animate-pulse flex-col gap-3">
      <div className="min-h-45 flex-1 rounded-lg border border-dashed border-line-strong bg-sunken" />
      <div className="flex h-24 shrink-0 items-center gap-1.5 rounded-lg border border-dashed border-line-strong p-3">
        <span className="h-full flex-3 rounded-md bg-press" />
        <span className="h-full flex-5 rounded-md bg-press" />
        <span className="h-full flex-2 rounded-md bg-press" />
      </div>
    </div>
  </div>
);
