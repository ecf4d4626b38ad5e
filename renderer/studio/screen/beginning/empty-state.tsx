import { Clapperboard, LayoutTemplate, Plus, WandSparkles } from "lucide-react";
import { Button, EmptyState, StageEmptyState } from "../../../shell/kit/index.ts";
import { TimelineArt } from "./timeline-art.tsx";

const FEATURES = [
  {
    icon: WandSparkles,
    title: "Build with AI",
    text: "Scenes from the brief, the storyboard frames, and your assets.",
  },
  {
    icon: LayoutTemplate,
    title: "Follow the storyboard",
    text: "Each beat becomes a scene on the timeline.",
  },
  {
    icon: Clapperboard,
    title: "Keep what you already have",
    text: "Stills, footage, and references are used instead of invented files.",
  },
];

interface VideoEmptyStateProps {
  onGenerate: () => void;
  onStartBlank: () => void;
}

/** The two ways into a video that has no clips. */
export const VideoEmptyState = ({ onGenerate, onStartBlank }: VideoEmptyStateProps) => (
  <StageEmptyState
    title="Build your video"
    text="Set up the scenes from the brief and the storyboard, or open a blank timeline and ask the assistant for each clip."
    features={FEATURES}
    picture={<TimelineArt />}
    actions={
      <>
        <Button size="lg" variant="solid" icon={<WandSparkles />} onClick={onGenerate}>
          Build with AI
        </Button>
        <Button size="lg" icon={<Plus />} onClick={onStartBlank}>
          Start blank
        </Button>
      </>
    }
  />
);

/** Lies over the black picture of a timeline that was begun blank. */
export const EmptyTimelineNotice = ({ onBuild }: { onBuild: () => void }) => (
  <div className="absolute inset-0 overflow-y-auto bg-sunken">
    <EmptyState
      title="No clips yet"
      actions={
        <Button icon={<WandSparkles />} onClick={onBuild}>
          Build with AI
        </Button>
      }
    >
      Ask the assistant for one clip at a time, or have the whole video built.
    </EmptyState>
  </div>
);
