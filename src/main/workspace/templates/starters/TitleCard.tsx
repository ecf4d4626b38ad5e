import { AbsoluteFill, interpolate, spring, useCurrentFrame, useVideoConfig } from "ostrel";

export type TitleCardProps = {
  eyebrow?: string;
  title?: string;
  subtitle?: string;
  background?: string;
  accent?: string;
};

/** A full-frame title card: the headline rises in, then the line below it fades in. */
export default function TitleCard({
  eyebrow = "Ostrel",
  title = "Explainer videos you can edit",
  subtitle = "Every shot is code. Every cut is data.",
  background = "#1A0612",
  accent = "#FF0073",
}: TitleCardProps) {
  const frame = useCurrentFrame();
  const { fps, width, height } = useVideoConfig();
  // Lengths are drawn for a frame whose shorter side has 1080 units, so the card fits every format.
  const unit = Math.min(width, height) / 1080;
  const rise = spring({ frame, fps, config: { damping: 18, stiffness: 120 } });
  const subtitleOpacity = interpolate(frame, [0.4 * fps, 0.9 * fps], [0, 1], {
    extrapolateLeft: "clamp",
    extrapolateRight: "clamp",
  });

  return (
    <AbsoluteFill
      style={{
        background,
        padding: 120 * unit,
        boxSizing: "border-box",
        justifyContent: "center",
        alignItems: "flex-start",
        fontFamily: "Inter, system-ui, sans-serif",
      }}
    >
      <div
        dir="auto"
        style={{
          color: accent,
          fontSize: 28 * unit,
          fontWeight: 600,
          letterSpacing: "0.12em",
          textTransform: "uppercase",
          opacity: rise,
        }}
      >
        {eyebrow}
      </div>
      <div
        dir="auto"
        style={{
          color: "#FFFFFF",
          fontFamily: "'Radio Canada Big', Inter, sans-serif",
          fontSize: 104 * unit,
          fontWeight: 700,
          lineHeight: 1.05,
          marginTop: 24 * unit,
          maxWidth: "14em",
          opacity: rise,
          transform: `translateY(${(1 - rise) * 40 * unit}px)`,
        }}
      >
        {title}
      </div>
      <div
        dir="auto"
        style={{
          color: "rgba(255,255,255,0.7)",
          fontSize: 40 * unit,
          marginTop: 32 * unit,
          opacity: subtitleOpacity,
        }}
      >
        {subtitle}
      </div>
    </AbsoluteFill>
  );
}
