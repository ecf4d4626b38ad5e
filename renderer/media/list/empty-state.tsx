import { Import, WandSparkles } from "lucide-react";
import { Button, StageArt, StageEmptyState } from "../../shell/kit/index.ts";

interface MediaEmptyStateProps {
  isAdding: boolean;
  onPlan: () => void;
  onAdd: () => void;
}

export const MediaEmptyState = ({ isAdding, onPlan, onAdd }: MediaEmptyStateProps) => (
  <StageEmptyState
    title="Make the media"
    text="Narration, images, illustrations, AI video, music, and sound effects for every scene. Bring in your own recordings and screenshots too."
    picture={<MediaArt />}
    actions={
      <>
        <Button size="lg" variant="solid" icon={<WandSparkles />} onClick={onPlan}>
          Plan media with AI
        </Button>
        <Button size="lg" icon={<Import />} busy={isAdding} disabled={isAdding} onClick={onAdd}>
          Add media
        </Button>
      </>
    }
  />
);

const LEVELS = [8, 16, 30, 22, 38, 26, 12, 20, 34, 40, 24, 14, 8, 18, 28, 36, 22, 30, 16, 10, 20, 12, 6];
const CARD = "fill-raised stroke-line drop-shadow-xl";

/** A picture, a clip and a sound. */
const MediaArt = () => (
  <StageArt>
    <g transform="translate(34 58) rotate(-6)">
      <rect width="176" height="138" rx="11" className={CARD} />
      <rect x="7" y="7" width="162" height="96" rx="6" fill="#f0a06b" />
      <circle cx="128" cy="36" r="13" fill="#ffd9a8" />
      <path d="M7 84 48 50l34 30 26-16 61 26v7a6 6 0 0 1-6 6H13a6 6 0 0 1-6-6Z" fill="#7a2255" />
      <rect x="13" y="116" width="78" height="8" rx="4" className="fill-line-strong" />
    </g>
    <g transform="translate(200 52) rotate(5)">
      <rect width="176" height="138" rx="11" className={CARD} />
      <rect x="7" y="7" width="162" height="96" rx="6" fill="#3a1030" />
      <circle cx="88" cy="51" r="21" fill="#c24479" />
      <path d="m82 41 17 10-17 10Z" fill="#fff" />
      <path d="M20 90h136" stroke="#7a2255" strokeWidth="4" strokeLinecap="round" />
      <path d="M20 90h52" stroke="#ffd9a8" strokeWidth="4" strokeLinecap="round" />
      <rect x="13" y="116" width="96" height="8" rx="4" className="fill-line-strong" />
    </g>
    <g transform="translate(62 212)">
      <rect width="276" height="72" rx="14" className={CARD} />
      <circle cx="36" cy="36" r="18" className="fill-accent" />
      <path d="m31 28 14 8-14 8Z" className="fill-on-accent" />
      {LEVELS.map((height, bar) => (
        <rect
          key={bar}
          {...{ x: 70 + bar * 8.3, y: 36 - height / 2, width: 4.5, height, rx: 2.25 }}
          opacity={bar < 10 ? 1 : 0.35}
          className="fill-accent"
        />
      ))}
    </g>
  </StageArt>
);
