import { Audio, staticFile } from "ostrel/media";

/** Plays a sound of the workspace, from a frame of its own on, for as long as its clip lasts, and draws nothing. */
export default function SoundClip({ src = "", startFrame = 0, volume = 1, loop = false }) {
  return src ? (
    <Audio src={staticFile(src)} startFromFrame={-startFrame} volume={volume} loop={loop} />
  ) : null;
}
