import { useState } from "react";
import { listAllClips, viewDuration } from "../../../src/shared/schema/browser.ts";
import {
  focusAfterLeave,
  focusAfterOpen,
  focusGoesDeeper,
  timelineZoomMemoryKey,
  tracksAtFocus,
  type TimelineFocus,
} from "../../../src/shared/timeline/index.ts";
import { api } from "../../api.ts";
import { showPage } from "../../page.tsx";
import { Store, useStore } from "../../store.ts";
import { StudioEditor } from "../model/index.ts";
import type { Playback } from "../inputs.ts";
import { VideoLayout } from "../screen/video-layout.ts";
import { Timeline } from "./index.ts";
import { longVideo, peaksOf, previewOf, shortVideo } from "./testing/sample-video.ts";

class Player extends Store<Playback> {
  seek = (frame: number) => this.set({ ...this.state, frame });
}

declare global {
  interface Window {
    editor: StudioEditor;
    player: Player;
  }
}

/** What is shown: "video=long", or lists of clips as in "problem=gulls&loading=nets,boats". */
const wanted = new URLSearchParams(location.hash.slice(1));
const listed = (name: string) => new Set(wanted.get(name)?.split(","));

const manifest = wanted.get("video") === "long" ? longVideo : shortVideo;
const level = { focusStack: [] as string[] };
const editor = new StudioEditor({
  manifest,
  focusStack: () => level.focusStack,
  save: (changes) => api.studio.save(manifest.slug, changes),
});
const player = new Player({ frame: 0, playing: false });
Object.assign(window, { editor, player });

const clips = listAllClips(manifest);
const previews = new Map(
  clips.filter(({ id }) => !listed("loading").has(id)).map((clip) => [clip.id, previewOf(clip)]),
);
const peaks = new Map(clips.map((clip) => [`assets/${clip.id}.wav`, peaksOf(clip)]));

class Layout extends VideoLayout {
  constructor() {
    super(manifest.slug);
    const [hiddenTracks, lockedTracks] = [listed("hidden"), listed("locked")];
    this.set({ ...this.state, collapsed: wanted.has("compact"), hiddenTracks, lockedTracks });
  }
}
const layout = new Layout();

/** The timeline with a real editor behind it, under a frame of another page where the stage would be. */
function Screen() {
  const { manifest } = useStore(editor);
  const [focus, setFocus] = useState<TimelineFocus>({ focusStack: [], isolatedClipId: null });
  const [selected, setSelected] = useState<string | null>(wanted.get("selected"));
  const { collapsed, collapsedTracks, hiddenTracks, lockedTracks } = useStore(layout);

  const go = (after: TimelineFocus) => {
    setFocus(after);
    level.focusStack = after.focusStack;
    if (focusGoesDeeper({ before: focus, after })) player.seek(0);
  };
  const titleOf = (id: string | undefined) => clips.find((clip) => clip.id === id)?.title ?? manifest.title;
  const outer = focus.focusStack.slice(0, -1);
  return (
    <div className="flex h-full flex-col">
      <iframe title="Stage" srcDoc="" sandbox="allow-scripts" className="flex-1 bg-sunken" />
      <output className="sr-only">{selected ?? "nothing"}</output>
      <div className="h-80 border-t border-line">
        <Timeline
          videoSlug={manifest.slug}
          collapsed={collapsed}
          onToggleCollapsed={layout.toggleCollapsed}
          collapsedTracks={collapsedTracks}
          onToggleTrackCollapsed={layout.toggleTrackCollapsed}
          tracks={tracksAtFocus({ manifest, focusStack: focus.focusStack })}
          scenePath={focus.focusStack}
          hiddenTracks={hiddenTracks}
          lockedTracks={lockedTracks}
          onToggleHidden={layout.toggleHidden}
          onToggleLocked={layout.toggleLocked}
          fps={manifest.fps}
          durationInFrames={viewDuration(manifest, focus)}
          playback={player}
          selectedClipId={selected}
          onSelect={setSelected}
          problemClipIds={PROBLEMS}
          disabledClipIds={DISABLED}
          editable={focus.isolatedClipId === null}
          snap={!wanted.has("free")}
          onSeek={player.seek}
          onOpen={(clipId, type) => go(focusAfterOpen({ focus, clipId, type }))}
          focusedClipId={focus.isolatedClipId}
          context={
            focus.focusStack.length === 0
              ? null
              : {
                  tracks: tracksAtFocus({ manifest, focusStack: outer }),
                  clipId: focus.focusStack.at(-1)!,
                  title: titleOf(outer.at(-1)),
                }
          }
          previews={previews}
          peaks={peaks}
          onDragEnd={editor.endDrag}
          scopeKey={timelineZoomMemoryKey({ ...focus, isolatedSceneId: focus.isolatedClipId })}
          scopeDepth={focus.focusStack.length + (focus.isolatedClipId ? 1 : 0)}
          backTitle={focus.isolatedClipId && titleOf(focus.focusStack.at(-1))}
          onBack={() => go(focusAfterLeave({ focus }))}
          previewMove={editor.previewMove}
          previewTrim={editor.previewTrim}
          previewTrimStart={editor.previewTrimStart}
          addTrack={editor.addTrack}
          editTrack={editor.editTrack}
          deleteTrack={editor.deleteTrack}
        />
      </div>
    </div>
  );
}

const PROBLEMS = listed("problem");
const DISABLED = listed("disabled");

showPage(<Screen />);
