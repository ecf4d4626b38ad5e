import { AbsoluteFill, interpolate, useCurrentFrame, useSequenceDuration, useVideoConfig } from "ostrel";

export type LowerThirdProps = {
  name?: string;
  role?: string;
  accent?: string;
};

/** A transparent overlay that names a speaker: it slides in from the left, and out again before its clip ends. */
export default function LowerThird({
  name = "Your name",
  role = "Presenter",
  accent = "#FF0073",
}: LowerThirdProps) {
  const frame = useCurrentFrame();
  const { fps, width, height, durationInFrames } = useVideoConfig();
  const end = useSequenceDuration() ?? durationInFrames;
  // Lengths are drawn for a frame whose shorter side has 1080 units, so the label fits every format.
  const unit = Math.min(width, height) / 1080;
  const moving = 0.4 * fps;
  const slideIn = interpolate(frame, [0, moving], [0, 1], { extrapolateRight: "clamp" });
  const slideOut = interpolate(frame, [end - moving, end], [1, 0], {
    extrapolateLeft: "clamp",
  });
  const shown = Math.min(slideIn, slideOut);

  return (
    <AbsoluteFill
      style={{
        padding: 96 * unit,
        boxSizing: "border-box",
        justifyContent: "flex-end",
        alignItems: "flex-start",
      }}
    >
      <div
        style={{
          display: "flex",
          flexDirection: "column",
          gap: 6 * unit,
          padding: `${20 * unit}px ${32 * unit}px`,
          background: "#FFFFFF",
          borderLeft: `${8 * unit}px solid ${accent}`,
          borderRadius: 4 * unit,
          fontFamily: "Inter, system-ui, sans-serif",
          opacity: shown,
          transform: `translateX(${(shown - 1) * 60 * unit}px)`,
        }}
      >
        <div dir="auto" style={{ color: "#1A0612", fontSize: 40 * unit, fontWeight: 600 }}>
          {name}
        </div>
        <div dir="auto" style={{ color: "#9A6480", fontSize: 28 * unit }}>
          {role}
        </div>
      </div>
    </AbsoluteFill>
  );
}
