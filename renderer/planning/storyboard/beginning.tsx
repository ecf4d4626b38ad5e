/*
 * Fills the storyboard's place while there are no scenes to show: an invitation with a drawn
 * picture and two ways to start, or pulsing placeholders while scenes are being planned. Both are
 * plain functions of their props and hold no state. The placeholders use the exported grid
 * classes, so other users of those classes get the same columns.
 */
import { Flag, GalleryHorizontal, Plus, WandSparkles } from "lucide-react";
import { Button, GeneratingNotice, StageArt, StageEmptyState } from "../../shell/kit/index.ts";

export const SCENE_GRID =
  "grid grid-cols-2 gap-4 @[48rem]:grid-cols-3 @[96rem]:grid-cols-4 @[128rem]:grid-cols-5";

const FEATURES = [
  { icon: WandSparkles, title: "Generate with AI", text: "Scenes from the brief and the script." },
  {
    icon: GalleryHorizontal,
    title: "Snapshots of one video",
    text: "Frames stay aligned, from one beat to the next.",
  },
  {
    icon: Flag,
    title: "Flag how each beat is made",
    text: "Components, stills, footage, or generated video.",
  },
];

export const StoryboardEmptyState = ({
  onGenerate,
  onAdd,
}: {
  onGenerate: () => void;
  onAdd: () => void;
}) => (
  <StageEmptyState
    title="Plan the storyboard"
    text="Turn the brief and the script into frames that look like one video, or start with a blank scene."
    features={FEATURES}
    picture={<StoryboardArt />}
    actions={
      <>
        <Button size="lg" variant="solid" icon={<WandSparkles />} onClick={onGenerate}>
          Generate storyboard
        </Button>
        <Button size="lg" icon={<Plus />} onClick={onAdd}>
          Add scene
        </Button>
      </>
    }
  />
);

/** The sky and the sun's place in each of four frames of one sunrise. */
const SUNRISE = [
  ["#3a1030", 36, 56],
  ["#7a2255", 62, 42],
  ["#c24479", 90, 30],
  ["#f0a06b", 116, 22],
] as const;

/**
 * Lays the four frames out two by two: the remainder of the index by 2 gives the column and its
 * half, rounded down, the row. Index 3 lands at 36 + 170 = 206 across and 34 + 138 = 172 down. SVG
 * paints later shapes on top, so the hills must follow the sun for it to sink behind them in the
 * first frame. The sky colour is also the key and has to differ between frames.
 */
const StoryboardArt = () => (
  <StageArt>
    {SUNRISE.map(([sky, x, y], index) => (
      <g key={sky} transform={`translate(${36 + (index % 2) * 170} ${34 + (index >> 1) * 138})`}>
        <rect width="158" height="126" rx="11" className="fill-raised stroke-line drop-shadow-xl" />
        <rect x="7" y="7" width="144" height="81" rx="6" fill={sky} />
        <circle cx={x} cy={y + 4} r="11" fill="#ffd9a8" />
        <path
          d="M7 72 42 50l28 20 24-14 32 20 25-12v18a6 6 0 0 1-6 6H13a6 6 0 0 1-6-6Z"
          fill="#2a0a1e"
          opacity="0.8"
        />
        <rect x="12" y="98" width="62" height="7" rx="3.5" className="fill-line-strong" />
        <rect x="12" y="111" width="108" height="5" rx="2.5" className="fill-line" />
      </g>
    ))}
  </StageArt>
);

/**
 * The aspect is width divided by height, so 16 / 9 gives wide tiles. The outer element is the
 * container that the grid measures itself against. Delays of 0, 180 and 360 ms make the pulse run
 * across the three tiles, which are hidden from screen readers because the notice already says
 * what is going on.
 */
export const StoryboardGeneratingState = ({ aspect }: { aspect: number }) => (
  <div className="@container min-h-0 flex-1 overflow-y-auto">
    <div className="flex flex-col gap-4 p-4">
      <GeneratingNotice title="Planning scenes from the brief and the script…">
        Follow along in the assistant. Scenes appear here when they are ready.
      </GeneratingNotice>
      <div aria-hidden className={SCENE_GRID}>
        {[0, 180, 360].map((delay) => (
          <div
            key={delay}
            style={{ animationDelay: `${delay}ms` }}
            className="animate-pulse overflow-hidden rounded-lg border border-line"
          >
            <div style={{ aspectRatio: aspect }} className="bg-press" />
            <div className="flex flex-col gap-2.5 p-3.5">
              <span className="h-3 w-1/2 rounded-full bg-press" />
              <span className="h-2.5 rounded-full bg-hover" />
              <span className="h-2.5 w-3/4 rounded-full bg-hover" />
            </div>
          </div>
        ))}
      </div>
    </div>
  </div>
);
