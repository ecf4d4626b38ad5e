import { TriangleAlert } from "lucide-react";
import { useEffect, useState, type ReactNode } from "react";
import type { VideoSummary } from "../../../src/shared/workspace/videos.ts";
import { useStageGeneration } from "../../assistant/index.ts";
import { Spinner, ViewToolbar } from "../../shell/kit/index.ts";
import { useStore } from "../../store.ts";
import { StageBar, useWorkspace } from "../../shell/workspace/index.ts";
import { OnBackgroundEditing } from "../inspector/index.ts";
import { ProblemsPanel } from "../stage/problems/index.ts";
import { StudioSession } from "../stage/session/index.ts";
import { isVideoBlank, markVideoBlank } from "./beginning/blank-mark.ts";
import { VideoEmptyState } from "./beginning/empty-state.tsx";
import { VideoGeneratingState } from "./beginning/generating-state.tsx";
import { StudioErrorBoundary } from "./error-boundary.tsx";
import { Studio } from "./studio.tsx";

/** The Video tab. A video without clips can be built by the assistant, or opened as it is. */
export function StudioView({ video }: { video: VideoSummary }) {
  const { slug, title } = video;
  const { root } = useWorkspace().info;
  const [, showMark] = useState(0);
  const [isEditingBackground, setEditingBackground] = useState(false);
  // Nobody knows what is in a video that can't be read.
  const hasContent = video.clipCount > 0 || video.error !== undefined;
  const { active, start } = useStageGeneration({ key: `video:${slug}`, done: hasContent });

  const build = () =>
    start(
      `Build the video for "${title}". Generate any narration and images that are still missing first, then build the timeline from the brief, script, and storyboard.`,
      "build-video",
    );
  if (hasContent || isEditingBackground || (isVideoBlank(root, slug) && !active)) {
    return (
      <StudioErrorBoundary key={slug}>
        <OnBackgroundEditing value={setEditingBackground}>
          <StudioLoader slug={slug} onBuild={hasContent ? undefined : build} />
        </OnBackgroundEditing>
      </StudioErrorBoundary>
    );
  }
  const startBlank = () => {
    markVideoBlank(root, slug);
    showMark((count) => count + 1);
  };
  return (
    <>
      <ViewToolbar title="Video" trailing={<StageBar stage="video" />} />
      {active ? <VideoGeneratingState /> : <VideoEmptyState onGenerate={build} onStartBlank={startBlank} />}
    </>
  );
}

function StudioLoader({ slug, onBuild }: { slug: string; onBuild?: () => void }) {
  const [session] = useState(() => new StudioSession(slug));
  useEffect(() => session.start(), [session]);
  const { snapshot, error } = useStore(session);
  const warning = <TriangleAlert size={28} strokeWidth={1.5} className="text-warning-ink" />;
  if (error) return <StagePlace icon={warning}>{error}</StagePlace>;
  if (!snapshot) return <StagePlace icon={<Spinner size={22} />}>Compiling components…</StagePlace>;
  if (snapshot.manifest) return <Studio session={session} onBuild={onBuild} />;
  return (
    <>
      <StagePlace icon={warning}>
        This video's timeline can't be read yet. Fix the problems below, or ask the assistant to validate the
        video.
      </StagePlace>
      <div className="h-55 shrink-0 border-t border-line bg-panel">
        <ProblemsPanel diagnostics={snapshot.diagnostics} onSelectClip={() => {}} />
      </div>
    </>
  );
}

/** Says where the picture will be why there is none. */
const StagePlace = ({ icon, children }: { icon: ReactNode; children: ReactNode }) => (
  <div className="flex min-h-0 flex-1 flex-col items-center justify-center gap-3 bg-sunken p-10 text-center text-base text-muted">
    {icon}
    <p className="max-w-[60ch] text-pretty select-text">{children}</p>
  </div>
);
