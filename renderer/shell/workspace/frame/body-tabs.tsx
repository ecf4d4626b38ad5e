import { Boxes, Check, Images, Lock, SlidersHorizontal, TriangleAlert } from "lucide-react";
import { useEffect, useRef, useState, type KeyboardEvent, type ReactNode } from "react";
import { STAGES } from "../../../../src/shared/workspace/workflow.ts";
import {
  Button,
  Centered,
  classes,
  EmptyState,
  Spinner,
  Tooltip,
  useWheel,
  useWidth,
} from "../../kit/index.ts";
import { MediaTab } from "../../../media/index.ts";
import { BriefTab, ScriptTab, StoryboardTab } from "../../../planning/index.ts";
import { AssetsTab, ComponentsTab, StudioView } from "../../../studio/index.ts";
import { tabLock, useWorkspace, type EditorTab } from "../index.ts";
import { EmptyWorkspace } from "./empty-workspace.tsx";
import { VideoSettingsTab } from "./video-settings-tab.tsx";

const SUPPORT = [
  { id: "components", label: "Components", icon: <Boxes size={16} /> },
  { id: "assets", label: "Assets", icon: <Images size={16} /> },
  { id: "settings", label: "Settings", icon: <SlidersHorizontal size={16} /> },
] as const;

/** In a strip narrower than these, the supporting tabs show only their icons, and other stages only their numbers. */
const ALL_NAMES_PX = 820;
const STAGE_NAMES_PX = 640;

/** The stages of a video in their order, then what supports them; below, the view of the chosen tab. */
export function BodyTabs() {
  const { tab: chosen, setTab, workflow, loaded, listError, arriving } = useWorkspace();
  const strip = useRef<HTMLDivElement>(null);
  useWheel(strip, (event) => {
    strip.current!.scrollLeft += event.deltaX + event.deltaY;
    event.preventDefault();
  });
  // Locks make tabs wider, so the strip appears once they are known.
  const [isKnown, setKnown] = useState(false);
  if (!isKnown && (loaded || listError) && !arriving) setKnown(true);

  const width = useWidth(strip);

  const button = (id: EditorTab, label: string, mark: ReactNode, isShort: boolean, current = false) => (
    <TabButton
      key={id}
      id={id}
      active={id === chosen}
      lock={tabLock(id, workflow)}
      label={label}
      isShort={isShort}
      current={current}
      onSelect={() => setTab(id)}
    >
      {mark}
    </TabButton>
  );
  return (
    <>
      <div
        ref={strip}
        role="tablist"
        aria-label="Editor"
        onKeyDown={moveFocus}
        className={classes(
          "kit-edges-x flex h-[43px] shrink-0 overflow-x-auto px-1.5 [scrollbar-width:none]",
          !isKnown && "invisible",
        )}
      >
        {STAGES.map(({ id, label }, index) => {
          const approved = !!workflow?.stages.find((stage) => stage.id === id)?.approvedAt;
          const current = workflow?.current === id;
          const mark = (
            <StepMarker index={index + 1} approved={approved} current={current} active={id === chosen} />
          );
          return button(id, label, mark, width < STAGE_NAMES_PX && id !== chosen, current && !approved);
        })}
        <span aria-hidden className="mx-1.5 my-3 w-px shrink-0 bg-line" />
        {SUPPORT.map(({ id, label, icon }) => button(id, label, icon, width < ALL_NAMES_PX))}
      </div>
      <div
        role="tabpanel"
        id="editor-body"
        aria-labelledby={`tab-${chosen}`}
        className="flex min-h-0 flex-1 flex-col border-t border-line"
      >
        <Body />
      </div>
    </>
  );
}

function Body() {
  const { tab, videos, loaded, listError, refresh, activeVideo, arriving } = useWorkspace();
  if (loaded && videos.length === 0 && tab !== "components" && tab !== "assets") return <EmptyWorkspace />;
  if (tab === "components") return <ComponentsTab />;
  if (tab === "assets") return <AssetsTab />;
  if (listError) {
    const tryAgain = <Button onClick={() => refresh().catch(() => {})}>Try again</Button>;
    return (
      <EmptyState icon={<TriangleAlert />} title="This workspace's videos can't be read" actions={tryAgain}>
        <span className="select-text">{listError}</span>
      </EmptyState>
    );
  }
  // A moment later the video may open on another tab.
  if (!loaded || arriving) {
    return (
      <Centered>
        <div className="kit-late">
          <Spinner />
        </div>
      </Centered>
    );
  }
  if (!activeVideo) return null;
  if (tab === "settings") return <VideoSettingsTab key={activeVideo.slug} video={activeVideo} />;
  if (tab === "brief") return <BriefTab key={activeVideo.slug} video={activeVideo} />;
  if (tab === "script") return <ScriptTab key={activeVideo.slug} video={activeVideo} />;
  if (tab === "storyboard") return <StoryboardTab key={activeVideo.slug} video={activeVideo} />;
  if (tab === "media") return <MediaTab key={activeVideo.slug} video={activeVideo} />;
  return <StudioView video={activeVideo} />;
}

interface TabButtonProps {
  id: EditorTab;
  label: string;
  /** There is no room for its label. */
  isShort: boolean;
  active: boolean;
  /** Why it can't be chosen. */
  lock: string | null;
  /** The stage that the video is at, while it isn't approved. */
  current: boolean;
  onSelect: () => void;
  children: ReactNode;
}

function TabButton({ id, label, isShort, active, lock, current, onSelect, children }: TabButtonProps) {
  const button = useRef<HTMLButtonElement>(null);
  useEffect(() => {
    if (active) button.current!.scrollIntoView({ block: "nearest", inline: "nearest" });
  }, [active]);
  return (
    <Tooltip
      content={[isShort && label, lock].filter(Boolean).join("\n")}
      side="bottom"
      stays={lock !== null}
    >
      <button
        ref={button}
        type="button"
        role="tab"
        id={`tab-${id}`}
        aria-selected={active}
        aria-controls="editor-body"
        aria-disabled={lock !== null || undefined}
        tabIndex={active ? 0 : -1}
        // The keyboard stays where it is, and the tooltip says why nothing happens.
        onMouseDown={(event) => lock !== null && event.preventDefault()}
        onClick={({ detail, currentTarget }) => {
          // After a click the keys mean the view: an arrow moves the playhead, not on to the next tab.
          if (detail > 0) currentTarget.blur();
          if (lock === null) onSelect();
        }}
        className={classes(
          "relative flex shrink-0 items-center gap-1.5 rounded-md px-2.5 text-sm transition-colors -outline-offset-4!",
          active
            ? "font-medium text-accent-ink after:absolute after:inset-x-2.5 after:bottom-0 after:h-0.5 after:rounded-full after:bg-accent"
            : lock
              ? "cursor-not-allowed text-faint"
              : current
                ? "text-ink"
                : "text-muted hover:text-ink",
        )}
      >
        {children}
        <span className={classes(isShort && "sr-only")}>{label}</span>
        {lock && !isShort && <Lock size={12} aria-hidden />}
      </button>
    </Tooltip>
  );
}

interface StepMarkerProps {
  /** From 1. */
  index: number;
  approved: boolean;
  current: boolean;
  active: boolean;
}

const StepMarker = ({ index, approved, current, active }: StepMarkerProps) => (
  <span
    className={classes(
      "grid size-4.5 place-items-center rounded-full border font-mono text-[10px] leading-none",
      approved
        ? "border-accent bg-accent text-on-accent"
        : current || active
          ? "border-accent text-accent-ink"
          : "border-line-strong",
    )}
  >
    {approved ? <Check size={11} strokeWidth={3.5} aria-label="Approved" /> : index}
  </span>
);

/** The keyboard reaches the chosen tab, and the others from there. */
function moveFocus(event: KeyboardEvent<HTMLElement>): void {
  const tabs = [...event.currentTarget.querySelectorAll<HTMLElement>("[role=tab]")];
  const at = tabs.indexOf(event.target as HTMLElement);
  const steps: Record<string, number> = {
    ArrowLeft: at - 1,
    ArrowRight: at + 1,
    Home: 0,
    End: tabs.length - 1,
  };
  const to = steps[event.key];
  if (to === undefined) return;
  event.preventDefault();
  tabs.at(to % tabs.length)?.focus();
}
