import { Audio, staticFile } from "ostrel/media";

/** Plays a sound of the workspace for as long as its clip lasts, and draws nothing. */
export default function SoundClip({ src = "", volume = 1, loop = false }) {
  return src ? <Audio src={staticFile(src)} volume={volume} loop={loop} /> : null;
}
