import { Clapperboard, LayoutTemplate, Plus, WandSparkles } from "lucide-react";
import { Button, StageEmptyState } from "../../../shell/kit/index.ts";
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
    text="Set up the scenes from the brief and the storyboard, or open a blank timeline and place clips yourself."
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
