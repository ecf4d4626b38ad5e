import { useSceneId } from "../engine/core/index.ts";
import { Audio, Img, Video, type AudioProps, type VideoProps } from "../engine/media/index.ts";
import { RENDER_MODE } from "../state.ts";
import { useBackgroundUrl, useProcessedAudio } from "./clip-effects.tsx";
import { PreviewVideo } from "./preview-video.tsx";
import { RenderedImg } from "./rendered-img.tsx";

export const StageImg = RENDER_MODE ? RenderedImg : Img;

/** Nothing plays where a clip leaves out the prop that names the file. */
export const StageAudio = (props: AudioProps) => props.src && <ClipAudio {...props} />;
export const StageVideo = (props: VideoProps) => props.src && <ClipVideo {...props} />;

/** The engine's Audio, heard through its clip's dials in the preview. */
function ClipAudio(props: AudioProps) {
  const processed = useProcessedAudio(useSceneId());
  return <Audio {...props} src={processed(props.src) ?? props.src} />;
}

const Picture = RENDER_MODE ? Video : PreviewVideo;

/** The engine's Video with its background effect, heard through its clip's dials in the preview. */
function ClipVideo(props: VideoProps) {
  const { src, startFrom = 0, endAt, muted = false, playbackRate = 1, volume = 1 } = props;
  const clipId = useSceneId();
  const processed = useProcessedAudio(clipId);
  const shown = { ...props, src: useBackgroundUrl(clipId, src) ?? src };
  // Processed sound is a file of its own that plays at its own speed only.
  const sound = muted || playbackRate !== 1 ? null : processed(src, { start: startFrom, end: endAt });
  if (sound === null) return <Picture {...shown} />;
  return (
    <>
      <Picture {...shown} muted />
      <Audio src={sound} volume={volume} />
    </>
  );
}
