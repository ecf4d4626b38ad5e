import { staticFile, Video } from "ostrel/media";

/** Fills the frame with footage of the workspace. */
export default function FootageClip({ src = "" }) {
  return src ? <Video src={staticFile(src)} style={{ width: "100%", height: "100%" }} /> : null;
}
