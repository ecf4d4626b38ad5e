import { AbsoluteFill, interpolate, useCurrentFrame, useSequenceDuration } from "ostrel";
import { Img, staticFile } from "ostrel/media";

/** A photo that the camera slowly moves over. */
export default function PhotoPan() {
  const frame = useCurrentFrame();
  const frames = useSequenceDuration() ?? 1;
  const scale = interpolate(frame, [0, frames], [1.05, 1.25]);
  const left = interpolate(frame, [0, frames], [30, -60]);
  return (
    <AbsoluteFill style={{ background: "#000" }}>
      <Img
        src={staticFile("assets/images/photo.jpg")}
        style={{
          width: "100%",
          height: "100%",
          objectFit: "cover",
          transform: `scale(${scale}) translateX(${left}px)`,
        }}
      />
    </AbsoluteFill>
  );
}
