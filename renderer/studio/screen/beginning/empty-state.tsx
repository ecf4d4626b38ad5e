import { Clapperboard, LayoutTemplate, Plus, WandSparkles } from "lucide-react";
import { Button } from "../../../shell/kit/index.ts";
import { TimelineArt } from "./timeline-art.tsx";

// Each a neighbour of the accent, as light or dark as the theme has that.
const ACCENT = "text-accent-ink";
const VIOLET = "text-[oklch(from_var(--accent-ink)_l_c_305)]";
const INDIGO = "text-[oklch(from_var(--accent-ink)_l_c_275)]";

const FEATURES = [
  {
    icon: WandSparkles,
    tint: ACCENT,
    title: "Build with AI",
    text: "Scenes from the brief, the storyboard frames, and your assets.",
  },
  {
    icon: LayoutTemplate,
    tint: VIOLET,
    title: "Follow the storyboard",
    text: "Each beat becomes a scene on the timeline.",
  },
  {
    icon: Clapperboard,
    tint: INDIGO,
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
  <div className="@container min-h-0 flex-1 overflow-y-auto">
    <div className="mx-auto flex min-h-full max-w-[960px] flex-col items-center justify-center gap-8 px-8 py-10 @3xl:flex-row @3xl:gap-14 [@media(max-height:640px)]:[zoom:0.8]">
      <div className="w-full max-w-[460px]">
        <h2 className="font-display text-2xl font-semibold text-balance">Build your video</h2>
        <p className="mt-2 text-md text-pretty text-muted">
          Set up the scenes from the brief and the storyboard, or open a blank timeline and place clips
          yourself.
        </p>
        <ul role="list" className="mt-7 flex flex-col gap-4.5">
          {FEATURES.map(({ icon: Icon, tint, title, text }) => (
            <li key={title} className={`flex items-start gap-3.5 ${tint}`}>
              <span className="grid size-10 shrink-0 place-items-center rounded-lg bg-current/10">
                <Icon size={19} strokeWidth={1.75} />
              </span>
              <span>
                <span className="block text-base font-medium text-ink">{title}</span>
                <span className="block text-sm text-pretty text-muted">{text}</span>
              </span>
            </li>
          ))}
        </ul>
        <div className="mt-8 flex flex-col gap-2.5 @sm:flex-row">
          <Button size="lg" variant="solid" icon={<WandSparkles />} onClick={onGenerate}>
            Build with AI
          </Button>
          <Button size="lg" icon={<Plus />} onClick={onStartBlank}>
            Start blank
          </Button>
        </div>
      </div>
      <div
        aria-hidden
        className="order-first hidden w-full max-w-[280px] @md:block @3xl:order-none @3xl:max-w-[420px] @3xl:flex-1 [@media(max-height:720px)]:@max-3xl:hidden"
      >
        <TimelineArt />
      </div>
    </div>
  </div>
);
