import { clamp } from "../../src/shared/base/numbers.ts";
import { processedStretch } from "../../src/shared/clip-audio.ts";
import { usePlayback, useSceneId } from "../engine/core/index.ts";
import { AudioElementPlayer } from "../engine/media/audio.tsx";
import { Audio, Img, Video, type AudioProps, type ImgProps, type VideoProps } from "../engine/media/index.ts";
import { loadedAddress } from "../engine/media/source.ts";
import { useFootage } from "../engine/media/video.tsx";
import { RENDER_MODE } from "../state.ts";
import { useBackgroundUrl, useProcessedAudio } from "./clip-effects.tsx";
import { PreviewVideo } from "./preview-video.tsx";
import { RenderedImg } from "./rendered-img.tsx";

/** The preview's page has no origin: without this, components could show a photo there but not read its colours. */
const ReadableImg = (props: ImgProps) => <Img crossOrigin="anonymous" {...props} />;

export const StageImg = RENDER_MODE ? RenderedImg : ReadableImg;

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
  const { src, startFrom = 0, muted = false, playbackRate = 1, volume = 1 } = props;
  const { time, endAtSeconds, fps } = useFootage(props);
  const playback = usePlayback();
  const clipId = useSceneId();
  const processed = useProcessedAudio(clipId);
  const shown = { ...props, src: useBackgroundUrl(clipId, src) ?? src };
  // Only about what is played: an hour's recording takes half a minute.
  const stretch = processedStretch(startFrom, endAtSeconds);
  const sound = muted || playbackRate === 0 ? null : processed(src, stretch);
  if (sound === null) return <Picture {...shown} />;
  return (
    <>
      <Picture {...shown} muted />
      <AudioElementPlayer
        src={loadedAddress(sound)}
        time={time - stretch.start}
        playing={playback.playing && time < endAtSeconds - 1 / fps}
        muted={playback.muted}
        volume={clamp(volume, 0, 1)}
        playbackRate={playbackRate}
      />
    </>
  );
}
