import { ListTree, Plus, SlidersHorizontal, WandSparkles } from "lucide-react";
import { Button, GeneratingNotice, StageArt, StageEmptyState } from "../../shell/kit/index.ts";

const FEATURES = [
  { icon: WandSparkles, title: "Generate with AI", text: "Create a structured script from your brief." },
  { icon: ListTree, title: "Organise by section", text: "Break your script into scenes." },
  {
    icon: SlidersHorizontal,
    title: "Refine and customise",
    text: "Edit, adjust the tone and assign voices later.",
  },
];

export const ScriptEmptyState = ({ onGenerate, onAdd }: { onGenerate: () => void; onAdd: () => void }) => (
  <StageEmptyState
    title="Create your script"
    text="Turn your brief into a ready-to-edit script, or start with a blank section."
    features={FEATURES}
    picture={<ScriptArt />}
    actions={
      <>
        <Button size="lg" variant="solid" icon={<WandSparkles />} onClick={onGenerate}>
          Generate from brief
        </Button>
        <Button size="lg" icon={<Plus />} onClick={onAdd}>
          Add section
        </Button>
      </>
    }
  />
);

/** A page of three speakers' lines, and the sound that they become. */
const ScriptArt = () => (
  <StageArt>
    <rect x="70" y="22" width="250" height="256" rx="14" className="fill-raised stroke-line drop-shadow-xl" />
    {["#c24479", "#7c6cf0", "#f0a06b"].map((colour, row) => (
      <g key={colour} transform={`translate(92 ${48 + row * 70})`}>
        <circle cx="15" cy="15" r="15" fill={colour} />
        <circle cx="10" cy="10" r="6" fill="#fff" opacity="0.3" />
        <rect x="44" y="2" width="56" height="8" rx="4" fill={colour} opacity="0.75" />
        <rect x="44" y="20" width="160" height="7" rx="3.5" className="fill-line-strong" />
        <rect x="44" y="35" width={[124, 146, 88][row]} height="7" rx="3.5" className="fill-line" />
      </g>
    ))}
    <rect
      x="168"
      y="250"
      width="204"
      height="56"
      rx="28"
      className="fill-raised stroke-line drop-shadow-xl"
    />
    <circle cx="197" cy="278" r="17" className="fill-accent" />
    <path d="m192 270 13 8-13 8Z" className="fill-on-accent" />
    {[4, 9, 14, 7, 11, 16, 8, 5, 12, 15, 9, 4, 10, 13, 6, 3].map((height, bar) => (
      <path
        key={bar}
        d={`M${229 + bar * 8} ${278 - height}v${2 * height}`}
        strokeWidth="3.5"
        strokeLinecap="round"
        className={bar < 7 ? "stroke-accent" : "stroke-line-strong"}
      />
    ))}
  </StageArt>
);

const SKELETON_LINES = [3, 4, 2];

export const ScriptGeneratingState = () => (
  <div className="min-h-0 flex-1 overflow-y-auto">
    <div className="mx-auto max-w-205 p-4">
      <GeneratingNotice title="Writing your script from the brief…">
        Follow along in the assistant. Sections appear here when they're ready.
      </GeneratingNotice>
      {SKELETON_LINES.map((lines, row) => (
        <div
          key={row}
          aria-hidden
          style={{ animationDelay: `${row * 180}ms` }}
          className="flex animate-pulse gap-3.5 px-4 pt-7"
        >
          <span className="size-9 rounded-full bg-press" />
          <div className="flex flex-1 flex-col gap-3 pt-1">
            <span className="h-3 w-32 rounded-full bg-press" />
            {Array.from({ length: lines }, (_, line) => (
              <span key={line} className="h-2.5 rounded-full bg-hover last:w-3/5" />
            ))}
          </div>
        </div>
      ))}
    </div>
  </div>
);
