import { originalMediaPath } from "../../../shared/background.ts";
import { clipAudioByClip, processedStretch } from "../../../shared/clip-audio.ts";
import type { VideoManifest } from "../../../shared/schema/browser.ts";
import type { RenderAudioClip } from "../../../shared/stage-protocol.ts";
import { probeSound } from "../ffmpeg/index.ts";
import { holdClipAudio, processClipAudio } from "../sound/clip-audio.ts";
import type { EncoderAudioClip } from "../sound/mix.ts";
import type { SourceFiles } from "./sources.ts";
import type { ExportWork } from "./work.ts";

/**
 * The sounds as ffmpeg is to read them, those of clips with dials through these. Sounds without a source, whose file
 * is silent film, or of which nothing is played, are left out.
 */
export async function encoderSounds(
  work: ExportWork,
  sounds: readonly RenderAudioClip[],
  sources: SourceFiles,
  manifest: VideoManifest,
): Promise<EncoderAudioClip[]> {
  const { workspace } = work.job;
  const dials = clipAudioByClip(manifest);
  const files = new Set(sounds.flatMap(({ src }) => sources.get(src) ?? []));
  const probes = new Map(
    await Promise.all([...files].map(async (file) => [file, await probeSound(file)] as const)),
  );

  const audio: EncoderAudioClip[] = [];
  for (const sound of sounds) {
    const file = sources.get(sound.src);
    const probe = file === undefined ? undefined : probes.get(file);
    const { mediaStartSeconds = 0, mediaEndSeconds = Infinity } = sound;
    if (!file || !probe?.channels || mediaEndSeconds <= mediaStartSeconds) continue;
    const clip = { ...sound, file, ...probe };
    const settings = dials.get(sound.sceneId ?? "");
    const src = originalMediaPath(sound.src);
    if (!settings || src === null) {
      audio.push(clip);
      continue;
    }
    const isPart = mediaEndSeconds < Infinity;
    const stretch = isPart ? processedStretch(mediaStartSeconds, mediaEndSeconds) : { start: 0 };
    const processed = await processClipAudio(workspace.root, { src, settings, ...stretch });
    work.keep(() => holdClipAudio(processed));
    const played = isPart && {
      mediaStartSeconds: mediaStartSeconds - stretch.start,
      mediaEndSeconds: mediaEndSeconds - stretch.start,
    };
    audio.push({ ...clip, ...played, file: processed, format: "wav" });
  }
  return audio;
}
