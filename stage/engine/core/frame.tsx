import { createContext, useContext, useMemo, type ReactNode } from "react";

/** The size, rate and length of the video that is being drawn. */
export interface VideoConfig {
  id: string;
  /** Frames per second. */
  fps: number;
  /** In pixels. */
  width: number;
  height: number;
  durationInFrames: number;
}

export interface Playback {
  playing: boolean;
  muted: boolean;
}

interface FrameContextValue {
  absoluteFrame: number;
  frame: number;
  sequenceDurationInFrames: number | undefined;
}

export const FrameContext = createContext<FrameContextValue | null>(null);
const ConfigContext = createContext<{ config: VideoConfig } | null>(null);
const PlaybackContext = createContext<Playback>({ playing: false, muted: true });
const SceneContext = createContext<string | null>(null);

export interface StoryboardProviderProps {
  frame: number;
  config: VideoConfig;
  playing?: boolean;
  muted?: boolean;
  children?: ReactNode;
}

/** Draws its children as one frame of a video. The app does this for every component of a timeline. */
export function StoryboardProvider({
  frame,
  config,
  playing = false,
  muted = true,
  children,
}: StoryboardProviderProps) {
  const configValue = useMemo(() => ({ config }), [config]);
  const playback = useMemo(() => ({ playing, muted }), [playing, muted]);
  return (
    <ConfigContext value={configValue}>
      <PlaybackContext value={playback}>
        <FrameOffsetProvider
          absoluteFrame={frame}
          localFrame={frame}
          sequenceDurationInFrames={config.durationInFrames}
        >
          {children}
        </FrameOffsetProvider>
      </PlaybackContext>
    </ConfigContext>
  );
}

export interface FrameOffsetProviderProps {
  absoluteFrame: number;
  localFrame: number;
  sequenceDurationInFrames?: number | undefined;
  children?: ReactNode;
}

/** Gives its children another frame to draw, within the same video. */
export function FrameOffsetProvider({
  absoluteFrame,
  localFrame,
  sequenceDurationInFrames,
  children,
}: FrameOffsetProviderProps) {
  const value = useMemo(
    () => ({ absoluteFrame, frame: localFrame, sequenceDurationInFrames }),
    [absoluteFrame, localFrame, sequenceDurationInFrames],
  );
  return <FrameContext value={value}>{children}</FrameContext>;
}

/** Names the clip that its children belong to. */
export function SceneProvider({ sceneId, children }: { sceneId: string | null; children?: ReactNode }) {
  return <SceneContext value={sceneId}>{children}</SceneContext>;
}

function useFrameContext(hook: string): FrameContextValue {
  const value = useContext(FrameContext);
  if (!value) throw new Error(`${hook}() must be used inside StoryboardProvider`);
  return value;
}

/** The frame to draw, counted from the start of the enclosing sequence (for a clip's component: of its clip). */
export function useCurrentFrame(): number {
  return useFrameContext("useCurrentFrame").frame;
}

/** The frame to draw, counted from the start of the whole video. */
export function useAbsoluteFrame(): number {
  return useFrameContext("useAbsoluteFrame").absoluteFrame;
}

/** How many frames the enclosing sequence lasts; undefined when it has no end of its own. */
export function useSequenceDuration(): number | undefined {
  return useFrameContext("useSequenceDuration").sequenceDurationInFrames;
}

/** The video's size in pixels, its frames per second and its length. */
export function useVideoConfig(): VideoConfig {
  const value = useContext(ConfigContext);
  if (!value) throw new Error("useVideoConfig() must be used inside StoryboardProvider");
  return value.config;
}

/** Whether the preview is playing and whether it is muted. An export is always still and muted. */
export function usePlayback(): Playback {
  return useContext(PlaybackContext);
}

/** The id of the timeline clip that is being drawn. */
export function useSceneId(): string | null {
  return useContext(SceneContext);
}
