import { Box, Clapperboard, Copy, Film, Focus, Trash2 } from "lucide-react";
import { useCallback, useState } from "react";
import { BACKGROUND_PROP } from "../../../src/shared/background.ts";
import { CLIP_AUDIO_PROP } from "../../../src/shared/clip-audio.ts";
import type { Clip } from "../../../src/shared/schema/browser.ts";
import { IconButton, Tooltip } from "../../shell/kit/index.ts";
import type { InspectorProps } from "../inputs.ts";
import { AudioSection } from "./audio-section.tsx";
import { BackgroundSection } from "./background-section.tsx";
import { BasicSection } from "./basic-section.tsx";
import { ClipBackgroundEditor, type BackgroundTarget } from "./clip-background-editor.tsx";
import {
  componentProps,
  inheritedClipAudio,
  inheritedClipBackground,
  withEffect,
  withEffects,
  type EffectName,
  type Props,
} from "./clip-effects.ts";
import { PropsEditor } from "./props/props-editor.tsx";

/** Everything about the selected clip, beside the stage. */
export function Inspector({ clip, ...panel }: InspectorProps) {
  // The background editor outlives its clip's panel: a draft isn't lost when somebody else deletes the clip.
  const [target, setTarget] = useState<BackgroundTarget | null>(null);
  return (
    <>
      <div key={clip?.id} className="h-full overflow-y-auto bg-panel text-ink">
        {/* A clip's fields and scroll position are its own: a field that is still being typed in belongs to the clip it was opened for. */}
        {clip ? <ClipPanel clip={clip} onEditBackground={setTarget} {...panel} /> : <NothingSelected />}
      </div>
      {target && (
        <ClipBackgroundEditor
          {...target}
          slug={panel.slug}
          onProps={panel.onProps}
          onClose={() => setTarget(null)}
        />
      )}
    </>
  );
}

const NothingSelected = () => (
  <div className="flex h-full flex-col items-center justify-center gap-2 p-6 text-center text-xs text-pretty text-muted">
    <Box className="mb-1 size-6 text-faint" strokeWidth={1.5} />
    <p className="text-ink">Select a clip to edit its timing and props.</p>
    <p>Double-click a clip to open focus mode. Double-click it again to leave.</p>
  </div>
);

type ClipPanelProps = InspectorProps & { clip: Clip };

function ClipPanel({
  clip,
  onEditBackground,
  ...panel
}: ClipPanelProps & { onEditBackground: (target: BackgroundTarget) => void }) {
  const { workspaceId, slug, ancestors, footage, fileBackgrounds, hasAudio, onProps, onSettle } = panel;
  const props = clip.props ?? {};
  const changeEffect = (name: EffectName) => (change: (stored: unknown) => unknown) =>
    onProps(clip.id, (now) => withEffect(now, name, change));
  const changeProps = useCallback(
    (change: (props: Props) => Props) =>
      onProps(clip.id, (now) => withEffects(change(componentProps(now)), now)),
    [clip.id, onProps],
  );

  const showsAudio = hasAudio || CLIP_AUDIO_PROP in props || inheritedClipAudio(ancestors) !== null;
  const hasBackground =
    footage.length > 0 || BACKGROUND_PROP in props || inheritedClipBackground(ancestors) !== null;
  return (
    <div>
      <ClipHeader clip={clip} {...panel} />
      <BasicSection clip={clip} {...panel} />
      {hasBackground && (
        <BackgroundSection
          props={props}
          ancestors={ancestors}
          footage={footage}
          fileBackgrounds={fileBackgrounds}
          onSettle={onSettle}
          onChange={changeEffect(BACKGROUND_PROP)}
          onEdit={(initial) => onEditBackground({ clipId: clip.id, footage, initial })}
        />
      )}
      {showsAudio && (
        <AudioSection
          props={props}
          ancestors={ancestors}
          onSettle={onSettle}
          onChange={changeEffect(CLIP_AUDIO_PROP)}
        />
      )}
      <PropsEditor
        owner={`${workspaceId}/${slug}/${clip.id}`}
        props={componentProps(props)}
        onChange={changeProps}
      />
    </div>
  );
}

function ClipHeader({ clip, isolated, onIsolate, onDuplicate, onDelete }: ClipPanelProps) {
  const isScene = clip.type === "scene";
  const Icon = isScene ? Clapperboard : Film;
  return (
    <header className="flex h-10 items-center gap-2 border-b border-line pr-2 pl-3">
      <Icon className="size-4 shrink-0 text-muted" />
      <span className="text-xs font-semibold">{isScene ? "Scene" : "Clip"}</span>
      <Tooltip content={clip.id} mono>
        <span className="min-w-0 flex-1 truncate font-mono text-2xs text-muted select-text">#{clip.id}</span>
      </Tooltip>
      <span className="flex text-muted">
        {!isScene && !isolated && (
          <IconButton label="Isolate" size="sm" icon={<Focus />} onClick={onIsolate} />
        )}
        <IconButton label="Duplicate" size="sm" icon={<Copy />} onClick={onDuplicate} />
        <IconButton
          label="Delete"
          size="sm"
          icon={<Trash2 />}
          onClick={onDelete}
          className="hover:bg-danger-soft! hover:text-danger-ink!"
        />
      </span>
    </header>
  );
}
