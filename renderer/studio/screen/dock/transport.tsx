import {
  Magnet,
  Redo2,
  Repeat,
  SkipBack,
  StepBack,
  StepForward,
  Undo2,
  Volume2,
  VolumeX,
} from "lucide-react";
import type { ReactNode } from "react";
import { formatTimecode } from "../../../../src/shared/base/times.ts";
import { classes, IconButton, monoClass, PlayButton } from "../../../shell/kit/index.ts";
import { useStore } from "../../../store.ts";
import type { StudioEditor } from "../../model/index.ts";
import type { StagePlayback } from "../../stage/index.ts";

export interface TransportProps {
  playback: StagePlayback;
  lastFrame: number;
  durationInFrames: number;
  fps: number;
  editor: StudioEditor;
  snap: boolean;
  onToggleSnap: () => void;
  loop: boolean;
  onToggleLoop: () => void;
  muted: boolean;
  onToggleMuted: () => void;
  /** At the end of the bar. */
  children: ReactNode;
}

/** The bar between the picture and the dock. Only its playback controls follow the playhead. */
export function Transport({ editor, children, ...props }: TransportProps) {
  const { canUndo, canRedo } = useStore(editor);
  const { snap, loop, muted } = props;
  return (
    <div className="@container flex h-10 shrink-0 items-center gap-0.5 overflow-hidden border-b border-line px-3">
      <PlaybackControls {...props} />
      <Divider />
      <IconButton size="sm" label="Undo" icon={<Undo2 />} disabled={!canUndo} onClick={editor.undo} />
      <IconButton size="sm" label="Redo" icon={<Redo2 />} disabled={!canRedo} onClick={editor.redo} />
      <Divider />
      <IconButton
        size="sm"
        label={snap ? "Snapping on" : "Snapping off"}
        icon={<Magnet />}
        pressed={snap}
        onClick={props.onToggleSnap}
      />
      <IconButton
        size="sm"
        label={loop ? "Loop on" : "Loop off"}
        icon={<Repeat />}
        pressed={loop}
        onClick={props.onToggleLoop}
      />
      <IconButton
        size="sm"
        label={muted ? "Unmute" : "Mute"}
        icon={muted ? <VolumeX /> : <Volume2 />}
        pressed={muted}
        onClick={props.onToggleMuted}
      />
      <div className="flex-1" />
      {children}
    </div>
  );
}

const Divider = () => <span aria-hidden className="mx-2 h-4 w-px shrink-0 bg-line" />;

type PlaybackControlsProps = Pick<TransportProps, "playback" | "lastFrame" | "durationInFrames" | "fps">;

function PlaybackControls({ playback, lastFrame, durationInFrames, fps }: PlaybackControlsProps) {
  const { frame, playing } = useStore(playback);
  const timecode = (at: number) => formatTimecode({ frame: at, fps });
  return (
    <>
      <IconButton size="sm" label="Back to start" icon={<SkipBack />} onClick={() => playback.seek(0)} />
      <IconButton
        size="sm"
        label="Previous frame"
        icon={<StepBack />}
        onClick={() => playback.seek(Math.max(0, frame - 1))}
      />
      <span className="mx-1">
        <PlayButton playing={playing} onClick={playback.togglePlay} />
      </span>
      <IconButton
        size="sm"
        label="Next frame"
        icon={<StepForward />}
        onClick={() => playback.seek(Math.min(lastFrame, frame + 1))}
      />
      <span
        className={classes(
          monoClass,
          "ml-3 hidden text-xs whitespace-nowrap select-text @min-[550px]:inline",
        )}
      >
        {timecode(frame)}
        <span className="text-muted">
          <span className="hidden @min-[600px]:inline">
            {" / "}
            {timecode(durationInFrames)}
          </span>
          <span className="ml-3 hidden min-w-10 @min-[660px]:inline-block">f{frame}</span>
        </span>
      </span>
    </>
  );
}
