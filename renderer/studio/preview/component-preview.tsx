import { CircleAlert, Sparkles } from "lucide-react";
import { useEffect, useEffectEvent, useLayoutEffect, useMemo, useState } from "react";
import { COMPONENT_CLIP_ID } from "../../../src/shared/studio-protocol.ts";
import { Banner, Button, PreviewPlayer, Spinner, useTheme } from "../../shell/kit/index.ts";
import { useStore } from "../../store.ts";
import type { Playback } from "../inputs.ts";
import { askAssistantToFixComponent, ProblemMenu } from "../stage/problems/index.ts";
import { StageFrame, StatusBadge } from "../stage/index.ts";
import { ComponentPreviewer, type PreviewState } from "./component-previewer.ts";

/** What a preview tells whoever shows it. */
export interface ComponentPreviewState {
  playback: Playback & { durationInFrames: number };
  fps: number;
  /** The clip whose props are used. */
  propsFrom: { video: string; clipId: string; clipTitle: string } | null;
  compileError: string | null;
  runtimeError: string | null;
}

export interface ComponentPreviewProps {
  /** Another one needs another preview. */
  componentPath: string;
  /** Text that isn't saved yet; null plays the file. */
  source: string | null;
  /** Another number means that something the component imports may have changed. */
  revision: number;
  /** Called at every frame, so it should draw nothing. */
  onState?: (state: ComponentPreviewState) => void;
}

/** Plays one component by itself. While it is edited, the last version that compiled goes on playing. */
export function ComponentPreview({ componentPath, source, revision, onState }: ComponentPreviewProps) {
  const [previewer] = useState(() => new ComponentPreviewer(componentPath));
  useEffect(() => previewer.start(), [previewer]);
  useEffect(() => previewer.compileSoon(source), [previewer, source, revision]);
  const state = useStore(previewer);
  const { shown, setup, compileError, runtimeError, compiling } = state;
  const { stage } = previewer;
  const { playback } = stage;

  const [loop, setLoop] = useState(true);
  const [muted, setMuted] = useState(false);
  const dark = useTheme().resolved === "dark";
  const formatId = setup?.format.id ?? "";
  const view = useMemo(
    () => ({ formatId, focusStack: [], isolatedClipId: COMPONENT_CLIP_ID, propOverrides: {} }),
    [formatId],
  );
  useLayoutEffect(() => {
    if (shown) stage.show({ ...shown, view, muted, loop, dark });
  });

  const fps = setup?.fps ?? 30;
  const durationInFrames = setup?.durationInFrames ?? 1;
  const tell = useEffectEvent(() =>
    onState?.({
      playback: { ...playback.state, durationInFrames },
      fps,
      propsFrom: setup?.source ?? null,
      compileError,
      runtimeError,
    }),
  );
  useEffect(() => {
    tell();
    return playback.subscribe(() => tell());
  }, [playback, setup, compileError, runtimeError]);

  const { frame, playing } = useStore(playback);
  const lastFrame = Math.max(0, durationInFrames - 1);
  const togglePlay = () => {
    if (!playing && frame >= lastFrame) playback.seek(0);
    playback.togglePlay();
  };
  return (
    <PreviewPlayer
      className="size-full"
      state={{ time: frame / fps, duration: durationInFrames / fps, playing }}
      fps={fps}
      onTogglePlay={togglePlay}
      onSeek={(seconds) => playback.seek(Math.min(lastFrame, Math.round(seconds * fps)))}
      loop={loop}
      onLoopChange={setLoop}
      muted={muted}
      onMutedChange={setMuted}
      note={setup?.source ? `Props from ${setup.source.clipTitle}` : "Default props"}
      disabled={!shown}
      viewport={
        shown ? (
          <StageFrame host={stage} />
        ) : (
          !compileError && (
            <div className="grid size-full place-items-center text-muted">
              <Spinner size={22} />
            </div>
          )
        )
      }
      overlay={
        <>
          {compiling && <StatusBadge>Updating</StatusBadge>}
          <PreviewErrorBar componentPath={componentPath} state={state} onReload={previewer.reload} />
        </>
      }
    />
  );
}

interface PreviewErrorBarProps {
  componentPath: string;
  state: PreviewState;
  onReload: () => void;
}

function PreviewErrorBar({ componentPath, state, onReload }: PreviewErrorBarProps) {
  const { compileError, runtimeError, shown, reloading } = state;
  const text = compileError
    ? `Does not compile. ${compileError}`
    : runtimeError && `Error while playing. ${runtimeError}`;
  if (!text) return null;
  return (
    <div className="absolute inset-x-2 bottom-2 rounded-md bg-raised shadow-menu">
      <Banner
        tone="danger"
        icon={<CircleAlert />}
        actions={
          <>
            <Button
              size="sm"
              icon={<Sparkles />}
              onClick={() => askAssistantToFixComponent({ componentPath, compileError, runtimeError })}
            >
              Ask the assistant to fix
            </Button>
            <ProblemMenu
              copyText={`${componentPath}\n${text}`}
              reloadLabel="Reload component"
              reloading={reloading}
              onReload={onReload}
            />
          </>
        }
      >
        <div className="max-h-20 overflow-y-auto break-words">
          {text}
          {compileError && shown && " Showing the last version that compiled."}
        </div>
      </Banner>
    </div>
  );
}
