/** How each part of the work is done well: the practice guides by subject, and the playbook by stage. */
import fs from "node:fs";
import path from "node:path";
import { videoModelTable } from "../../../shared/media/video-models.ts";
import { DEFAULT_ELEVENLABS_VOICE } from "../../../shared/voices.ts";
import { STAGE_IDS, type StageId } from "../../../shared/workspace/workflow.ts";

export const PRACTICE_IDS = [...STAGE_IDS, "components", "assets", "settings"] as const;
export type PracticeId = (typeof PRACTICE_IDS)[number];

const MAX_PRACTICE_GUIDES = 3;

/** Reads a Markdown text of this folder, with its slots filled. */
export const readProse = (name: string): string =>
  fs
    .readFileSync(path.join(import.meta.dirname, `${name}.md`), "utf8")
    .replace("{{VIDEO_MODELS}}", videoModelTable)
    .replace("{{ENGINE_EXPORTS}}", () => ENGINE_EXPORTS)
    .replaceAll("{{VOICE_ID}}", DEFAULT_ELEVENLABS_VOICE.voiceId)
    .replaceAll("{{VOICE_NAME}}", DEFAULT_ELEVENLABS_VOICE.name)
    .trim();

/** How every export of the modules that a component can import is called. */
export const ENGINE_EXPORTS = readProse("engine-exports");

const readAll = <Id extends string>(folder: string, ids: readonly Id[]) =>
  Object.fromEntries(ids.map((id) => [id, readProse(`${folder}/${id}`)])) as Readonly<Record<Id, string>>;

const GUIDE_TEXT = readAll("guides", PRACTICE_IDS);
export const PLAYBOOK = readAll("playbook", STAGE_IDS);

export const practiceGuideText = (id: PracticeId): string => GUIDE_TEXT[id];

interface Focus {
  /** The open tab. Each tab and each stage has the guide of its own id. */
  view: string | null;
  stage: StageId | null;
}

export function selectPracticeGuides({ view, stage }: Focus): PracticeId[] {
  const isBuilding = view === "video" || (view === "components" && stage === "video");
  return [...new Set([view, stage, ...(isBuilding ? ["video", "components"] : [])])]
    .filter((id): id is PracticeId => PRACTICE_IDS.includes(id as PracticeId))
    .slice(0, MAX_PRACTICE_GUIDES);
}

/** The prompt's block of guides; empty when none is chosen. */
export function loadPracticeGuides(focus: Focus): string {
  const ids = selectPracticeGuides(focus);
  if (ids.length === 0) return "";
  const head = `# Best practices\nIncluded because of the open tab and the production stage (${ids.join(", ")}). Other guides were left out on purpose.`;
  return [head, ...ids.map(practiceGuideText)].join("\n\n");
}
