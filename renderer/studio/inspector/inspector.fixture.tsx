import { useState } from "react";
import {
  allClipPlacementsFromManifest,
  type Track,
  type VideoManifest,
} from "../../../src/shared/schema/browser.ts";
import { showPage } from "../../page.tsx";
import { reportTyped } from "../../shell/kit/index.ts";
import { WorkspaceProvider } from "../../shell/workspace/index.ts";
import { useStore } from "../../store.ts";
import { workspace } from "../../testing/fixtures.ts";
import { StudioEditor } from "../model/index.ts";
import { Inspector } from "./index.ts";

declare global {
  interface Window {
    editor: StudioEditor;
    /** What a test has seen the timeline become. */
    states: Set<Track[]>;
  }
}

const VIDEO: VideoManifest = {
  schemaVersion: 4,
  slug: "launch",
  title: "Launch",
  fps: 30,
  formats: [{ id: "16x9", aspectRatio: "16:9", width: 1920, height: 1080 }],
  assetsRoot: ".",
  tracks: [
    {
      id: "main",
      clips: [
        {
          id: "intro",
          title: "Opening title",
          type: "component",
          component: "../../components/intro/OpeningTitle.tsx",
          props: {
            title: "Make videos together",
            subtitle: "Two people, one timeline, and an assistant that edits along with both of them",
            accent: "#ac2a65",
            background: "assets/images/room.png",
            duration: 2.5,
            loud: true,
            nothing: null,
            people: [
              { name: "Ada", role: "Host" },
              { name: "Max", role: "Guest" },
            ],
            layout: { align: "left", margin: { top: 40, left: 64 } },
            _audio: { gain: -3 },
            _background: { mode: "blur", blur: 60 },
          },
          durationInFrames: 100,
          gapBeforeFrames: 95,
        },
        {
          id: "talk",
          title: "Interview",
          type: "scene",
          durationInFrames: 300,
          props: { _audio: { gain: 4, rumbleHz: 80 }, _background: { mode: "blur", blur: 40 } },
          tracks: [
            {
              id: "camera",
              clips: [
                {
                  id: "answer",
                  title: "Answer",
                  type: "component",
                  component: "../../components/Footage.tsx",
                  props: { src: "assets/video/talk.mp4" },
                  durationInFrames: 300,
                },
              ],
            },
          ],
        },
        {
          id: "outro",
          title: "Outro",
          type: "component",
          component: "../../components/Outro.tsx",
          durationInFrames: 60,
        },
      ],
    },
  ],
};

const editor = new StudioEditor({ manifest: VIDEO, save: async () => ({ ok: true }) });
window.editor = editor;
editor.onSettle(reportTyped);

/** The inspector at work on a real editor, under a row of clips that are selected as on the timeline: by pressing. */
function Page() {
  const { manifest } = useStore(editor);
  const [selected, setSelected] = useState<string | null>(null);
  const placements = allClipPlacementsFromManifest(manifest);
  const placement = placements.find(({ clip }) => clip.id === selected);
  const clip = placement?.clip ?? null;
  const plays = (kind: string) => JSON.stringify(clip?.props ?? {}).includes(kind);
  return (
    <div className="flex h-full flex-col">
      <nav className="flex gap-2 overflow-x-auto p-1 text-2xs">
        {placements.map(({ clip: { id } }) => (
          <button key={id} onPointerDown={() => setSelected(id)}>
            {id}
          </button>
        ))}
      </nav>
      <main className="min-h-0 flex-1">
        <Inspector
          clip={clip}
          startFrame={placement?.from ?? 0}
          fps={manifest.fps}
          workspaceId="films"
          slug={manifest.slug}
          componentPath={clip?.type === "component" ? clip.component.replace(/^(\.\.\/)+/, "") : null}
          onRename={editor.rename}
          onDuration={editor.setDuration}
          onProps={editor.setProps}
          onSettle={editor.onSettle}
          isolated={false}
          onIsolate={() => {}}
          onDuplicate={() => clip && setSelected(editor.duplicate(clip.id))}
          onDelete={() => clip && editor.remove(clip.id)}
          hasAudio={plays(".mp3")}
          footage={plays(".mp4") ? ["assets/video/talk.mp4", "assets/video/room.mp4"] : []}
          ancestors={placement?.ancestors ?? []}
          fileBackgrounds={{ "assets/video/room.mp4": { mode: "blur", blur: 20 } }}
        />
      </main>
    </div>
  );
}

showPage(
  <WorkspaceProvider info={workspace()}>
    <Page />
  </WorkspaceProvider>,
);
