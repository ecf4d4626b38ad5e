import { Plus } from "lucide-react";
import { useEffect, useRef, useState } from "react";
import { plural } from "../../../src/shared/base/plural.ts";
import { formatSeconds } from "../../../src/shared/base/times.ts";
import { asNarrated, type Script } from "../../../src/shared/workspace/script.ts";
import type { Scene } from "../../../src/shared/workspace/storyboard.ts";
import type { VideoSummary } from "../../../src/shared/workspace/videos.ts";
import { useAssistantActivity, useStageGeneration } from "../../assistant/index.ts";
import {
  Badge,
  ConfirmDialog,
  Tooltip,
  useToolbarDensity,
  ViewToolbar,
  type Confirmation,
} from "../../shell/kit/index.ts";
import {
  ReadError,
  scriptFile,
  StageBar,
  storyboardFile,
  useSyncedRecord,
  useWorkspace,
} from "../../shell/workspace/index.ts";
import { useStore } from "../../store.ts";
import { SCENE_GRID, StoryboardEmptyState, StoryboardGeneratingState } from "./beginning.tsx";
import { SceneDialog, type DialogTab } from "./dialog/scene-dialog.tsx";
import { frameWorkFor, type FrameWork } from "./frame-work.ts";
import { SceneCard } from "./scene-card.tsx";
import { moveScene, newScene, sceneNumber, sceneTimings } from "./scenes.ts";

const generationRequest = (title: string) =>
  `Generate the storyboard for "${title}" from the brief and the script. Split the script into scenes, one idea per spoken beat. For each scene, set sources to flag how it is made (component, image for a still used inside a component, footage for real video, generated-video for AI video) and list assets to create or reuse: images, video, existing files, and the script sections they cover. Then generate the frames so they look like consistent snapshots of one video. Use the frames before and after each scene so the board stays aligned.`;

export function StoryboardTab({ video }: { video: VideoSummary }) {
  const { value: board, record } = useSyncedRecord(storyboardFile(video.slug));
  const script = useSyncedRecord(scriptFile(video.slug));
  if (!board) return <ReadError stage="storyboard" record={record} />;
  // A script that can't be read only takes away the timings.
  if (!script.value && !script.readError) return null;
  return (
    <Board
      video={video}
      scenes={board.scenes}
      script={script.value}
      work={frameWorkFor(record, video.slug)}
    />
  );
}

interface BoardProps {
  video: VideoSummary;
  scenes: Scene[];
  script: Script | undefined;
  work: FrameWork;
}

function Board({ video, scenes, script, work }: BoardProps) {
  const { record } = work;
  const busyId = useStore(work);
  const isPending = useWorkspace().reviews.some(({ path }) => path === record.file.path);
  const isAssistantRunning = useAssistantActivity() === "running";
  const generation = useStageGeneration({ key: `storyboard:${video.slug}`, done: scenes.length > 0 });
  /** The scene that was opened last stays marked when its dialog has closed. */
  const [opened, setOpened] = useState<{ id: string; tab: DialogTab; isOpen: boolean }>();
  const [drag, setDrag] = useState<{ id: string; overId?: string }>();
  const [confirmation, ask] = useState<Confirmation>();
  const grid = useRef<HTMLOListElement>(null);
  const [addedId, setAddedId] = useState<string>();
  useEffect(() => {
    if (addedId) grid.current?.lastElementChild?.scrollIntoView({ block: "nearest" });
  }, [addedId]);

  const [format] = video.formats;
  const aspect = format ? format.width / format.height : 16 / 9;
  const sections = new Map(script && asNarrated(script).sections.map((section) => [section.id, section]));
  const removed = script?.recording?.removed;
  const timings = sceneTimings({ scenes, sections, removed });
  const total = timings.reduce((sum, { seconds }) => sum + seconds, 0);
  const openIndex = opened?.isOpen ? scenes.findIndex(({ id }) => id === opened.id) : -1;
  // An undone change may bring the scene back, but not its dialog.
  if (opened?.isOpen && openIndex < 0) setOpened({ ...opened, isOpen: false });

  const open = (id: string, tab: DialogTab = "details") => setOpened({ id, tab, isOpen: true });
  const move = (fromId: string, toId: string) => record.edit((board) => moveScene(board, fromId, toId));
  const add = () => {
    const scene = newScene(scenes.length);
    record.edit((board) => ({ ...board, scenes: [...board.scenes, scene] }));
    setAddedId(scene.id);
  };
  const askToDelete = (index: number) => {
    const { id, title } = scenes[index]!;
    ask({
      title: `Delete scene ${sceneNumber(index)}, “${title}”?`,
      confirm: "Delete scene",
      run: () =>
        record.edit((board) => ({ ...board, scenes: board.scenes.filter((scene) => scene.id !== id) })),
    });
  };

  const card = (scene: Scene, index: number) => (
    <SceneCard
      key={scene.id}
      scene={scene}
      video={video.slug}
      index={index}
      count={scenes.length}
      timing={timings[index]!}
      aspect={aspect}
      selected={scene.id === opened?.id}
      generating={scene.id === busyId}
      framePending={scene.id === busyId || (!scene.image && isAssistantRunning)}
      dragging={scene.id === drag?.id}
      dropTarget={scene.id === drag?.overId}
      onOpen={() => open(scene.id)}
      onFrame={() => (scene.image ? open(scene.id, "visual") : void work.generate({ sceneId: scene.id }))}
      onMove={(delta) => move(scene.id, scenes[index + delta]!.id)}
      onDelete={() => askToDelete(index)}
      onDragStart={() => setDrag({ id: scene.id })}
      onDragEnd={() => setDrag(undefined)}
      onDragOver={() =>
        drag && scene.id !== drag.id && scene.id !== drag.overId && setDrag({ ...drag, overId: scene.id })
      }
      onDrop={() => {
        if (drag) move(drag.id, scene.id);
        setDrag(undefined);
      }}
    />
  );

  return (
    <>
      <ViewToolbar
        title="Scene plan"
        meta={[plural(scenes.length, "scene"), format?.aspectRatio, total > 0 && `~${formatSeconds(total)}`]
          .filter(Boolean)
          .join(" · ")}
        status={isPending && <PendingBadge />}
        actions={[
          { id: "add", label: "Add scene", icon: <Plus />, disabled: generation.active, onSelect: add },
        ]}
        trailing={<StageBar stage="storyboard" />}
      />
      <ReadError stage="storyboard" record={record} />
      {scenes.length > 0 ? (
        <div className="@container min-h-0 flex-1 overflow-y-auto">
          <ol ref={grid} role="list" aria-label="Scenes" className={`${SCENE_GRID} p-4`}>
            {scenes.map(card)}
          </ol>
        </div>
      ) : generation.active ? (
        <StoryboardGeneratingState aspect={aspect} />
      ) : (
        <StoryboardEmptyState
          onGenerate={() => generation.start(generationRequest(video.title))}
          onAdd={add}
        />
      )}
      <SceneDialog
        work={work}
        scenes={scenes}
        index={openIndex}
        sections={sections}
        removed={removed}
        aspect={aspect}
        tab={opened?.tab ?? "details"}
        onOpen={open}
        onClose={() => setOpened((now) => now && { ...now, isOpen: false })}
        onDelete={() => askToDelete(openIndex)}
      />
      <ConfirmDialog confirmation={confirmation} onClose={() => ask(undefined)} />
    </>
  );
}

function PendingBadge() {
  const density = useToolbarDensity();
  const label = "Assistant changes pending review";
  if (density !== "narrow")
    return <Badge tone="accent">{density === "full" ? label : "Pending review"}</Badge>;
  return (
    <Tooltip content={label}>
      <span role="img" aria-label={label} className="size-2 rounded-full bg-accent" />
    </Tooltip>
  );
}
