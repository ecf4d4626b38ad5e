import { createContext, useContext, useMemo, type ReactNode } from "react";
import { decoded } from "../../src/shared/addresses.ts";
import {
  backgroundsByClip,
  backgroundUrl,
  isVideoPath,
  readFileBackgrounds,
  resolveBackground,
  type BackgroundEffect,
} from "../../src/shared/background.ts";
import {
  clipAudioByClip,
  processedAudioUrl,
  workspacePath,
  type ClipAudioSettings,
} from "../../src/shared/clip-audio.ts";
import type { VideoManifest } from "../../src/shared/schema/manifest.ts";
import type { FileBackgrounds } from "../../src/shared/studio-protocol.ts";
import { assetBase, recordedAddress } from "../engine/media/source.ts";
import { RENDER_MODE } from "../state.ts";

interface Effects {
  audioByClip: Map<string, ClipAudioSettings>;
  backgroundByClip: Map<string, BackgroundEffect>;
  backgroundByFile: Record<string, BackgroundEffect>;
}

const EffectsContext = createContext<Effects>({
  audioByClip: new Map(),
  backgroundByClip: new Map(),
  backgroundByFile: {},
});

/** Provides the audio dials and background effects that the person has set for clips and footage. */
export function ClipEffects({
  manifest,
  backgrounds,
  children,
}: {
  manifest: VideoManifest;
  backgrounds: FileBackgrounds;
  children: ReactNode;
}) {
  const effects = useMemo(
    () => ({
      audioByClip: clipAudioByClip(manifest),
      backgroundByClip: backgroundsByClip(manifest),
      backgroundByFile: readFileBackgrounds(backgrounds),
    }),
    [manifest, backgrounds],
  );
  return <EffectsContext value={effects}>{children}</EffectsContext>;
}

/**
 * Where the sound of a clip's media is found with the clip's dials applied; null when there are none. An export
 * applies them itself.
 */
export function useProcessedAudio(clipId: string | null) {
  const { audioByClip } = useContext(EffectsContext);
  return (src: string, stretch: { start?: number; end?: number | undefined } = {}): string | null => {
    const settings = clipId === null || RENDER_MODE ? undefined : audioByClip.get(clipId);
    const path = workspacePath(recordedAddress(src));
    if (!settings || path === null) return null;
    const { start, end } = stretch;
    return processedAudioUrl(assetBase(), {
      src: path,
      settings,
      ...(start !== undefined && { start }),
      ...(end !== undefined && { end }),
    });
  };
}

/** Where footage is found with its background effect: the clip's own, else that of the file. */
export function useBackgroundUrl(clipId: string | null, src: string): string | null {
  const { backgroundByClip, backgroundByFile } = useContext(EffectsContext);
  const path = workspacePath(recordedAddress(src));
  if (path === null || !isVideoPath(path)) return null;
  const ofClip = clipId === null ? undefined : backgroundByClip.get(clipId);
  const ofFile = backgroundByFile[path] ?? backgroundByFile[decoded(path)];
  const effect = resolveBackground(ofClip ?? ofFile ?? null);
  return effect && backgroundUrl({ assetBase: assetBase(), request: { src: path, effect } });
}
