import { AbsoluteFill } from "ostrel";
import { staticFile, Video } from "ostrel/media";

export default function Footage() {
  return (
    <AbsoluteFill style={{ background: "#000" }}>
      <Video src={staticFile("assets/video/footage.mp4")} />
    </AbsoluteFill>
  );
}
