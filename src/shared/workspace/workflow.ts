/** The stages that a video moves through, in their order. Each opens once all before it are approved. */
export const STAGES = [
  { id: "brief", label: "Brief" },
  { id: "script", label: "Script" },
  { id: "storyboard", label: "Storyboard" },
  { id: "media", label: "Media" },
  { id: "video", label: "Video" },
] as const;

export type StageId = (typeof STAGES)[number]["id"];

export const STAGE_IDS: readonly StageId[] = STAGES.map((stage) => stage.id);

/** An id that is no stage is its own label. */
export const stageLabel = (id: string): string => STAGES.find((stage) => stage.id === id)?.label ?? id;

/** Null after the last one. */
export const nextStage = (id: StageId): StageId | null => STAGE_IDS[STAGE_IDS.indexOf(id) + 1] ?? null;

/** Null before the first one. */
export const previousStage = (id: StageId): StageId | null => STAGE_IDS[STAGE_IDS.indexOf(id) - 1] ?? null;

/** One line of a stage's checklist. What isn't required is recommended. */
export interface StageCheck {
  label: string;
  ok: boolean;
  required: boolean;
}

export interface StageStatus {
  id: StageId;
  unlocked: boolean;
  approvedAt: string | null;
  checks: StageCheck[];
  /** Every required check passes. */
  ready: boolean;
}

export interface WorkflowStatus {
  /** The video's slug. */
  video: string;
  stages: StageStatus[];
  /** The first open stage without approval; "video" once all are approved. */
  current: StageId;
}

const STAGE_OF_FILE: Readonly<Record<string, StageId>> = {
  "brief.md": "brief",
  "script.json": "script",
  "storyboard.json": "storyboard",
  "video.json": "video",
};

/** The stage that a workspace file belongs to. Shared components are part of every video: their slug is null. */
export function stageForPath(path: string): { stage: StageId; slug: string | null } | null {
  if (path.startsWith("components/")) return { stage: "video", slug: null };
  const [, slug, file] = /^videos\/([^/]+)\/([^/]+)$/.exec(path) ?? [];
  if (!slug || !file || !Object.hasOwn(STAGE_OF_FILE, file)) return null;
  return { stage: STAGE_OF_FILE[file]!, slug };
}
