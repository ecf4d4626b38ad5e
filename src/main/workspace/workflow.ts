import path from "node:path";
import { errorText } from "../../shared/base/errors.ts";
import { briefSections, isFilled, OBJECTIVE_PLACEHOLDER } from "../../shared/workspace/brief.ts";
import { validateVideoFile } from "../../shared/schema/index.ts";
import { scriptSeconds } from "../../shared/workspace/script-length.ts";
import { asNarrated, manualNarration, speakerMode } from "../../shared/workspace/script.ts";
import { mediaItems, mediaStatus } from "../../shared/workspace/storyboard.ts";
import {
  STAGES,
  type StageCheck,
  type StageId,
  type StageStatus,
  type WorkflowStatus,
} from "../../shared/workspace/workflow.ts";
import { existsInside } from "./paths.ts";
import type { Workspace } from "./workspace.ts";

/** How far a video has come. Everything but the approvals is worked out anew from its files. */
export function workflowStatus(workspace: Workspace, slug: string): WorkflowStatus {
  const approvals = workspace.db.approvals(slug);
  let unlocked = true;
  const stages = STAGES.map(({ id }): StageStatus => {
    const checks = checksOf(workspace, slug, id);
    const approvedAt = approvals[id] ?? null;
    const stage = {
      id,
      unlocked,
      approvedAt,
      checks,
      ready: checks.every((line) => line.ok || !line.required),
    };
    unlocked &&= approvedAt !== null;
    return stage;
  });
  return {
    video: slug,
    stages,
    current: stages.find((stage) => !stage.approvedAt && stage.unlocked)?.id ?? "video",
  };
}

/** Approves an open stage whose required checks pass, which opens the next. Nothing takes an approval back. */
export function approveStage(workspace: Workspace, slug: string, id: string): WorkflowStatus {
  const stage = workflowStatus(workspace, slug).stages.find((status) => status.id === id);
  if (!stage) throw new Error(`Unknown stage: ${id}`);
  if (!stage.unlocked) throw new Error("Approve the earlier stages first.");
  if (!stage.ready) {
    const missing = stage.checks.filter((line) => line.required && !line.ok).map((line) => line.label);
    throw new Error(`Not ready to approve: ${missing.join(", ")}.`);
  }
  workspace.db.approve(slug, stage.id);
  return workflowStatus(workspace, slug);
}

const CHECKS: Readonly<Record<StageId, (workspace: Workspace, slug: string) => StageCheck[]>> = {
  brief: briefChecks,
  script: scriptChecks,
  storyboard: storyboardChecks,
  media: mediaChecks,
  video: videoChecks,
};

/** Files that can't be read hold up their own stage only. */
function checksOf(workspace: Workspace, slug: string, stage: StageId): StageCheck[] {
  try {
    return CHECKS[stage](workspace, slug);
  } catch (error) {
    return [check(`Could not read files: ${errorText(error)}`, false)];
  }
}

const check = (label: string, ok: boolean): StageCheck => ({ label, ok, required: true });
const recommend = (label: string, ok: boolean): StageCheck => ({ label, ok, required: false });

function briefChecks(workspace: Workspace, slug: string): StageCheck[] {
  const { title, details, body } = workspace.getBrief(slug);
  const sections = briefSections(body);
  return [
    check("Title", !blank(title)),
    check("Target length", (details.targetLengthSeconds ?? 0) > 0),
    check("Target formats", workspace.summarise(slug).formats.length > 0),
    check("Summary", isFilled(sections.get("summary"))),
    check("Objective", isFilled(sections.get("objective"), OBJECTIVE_PLACEHOLDER)),
    recommend("Audience and tone", !blank(details.audience) && !blank(details.tone)),
    recommend("Key messages", isFilled(sections.get("key messages"))),
    recommend("Style guidelines", isFilled(sections.get("style guidelines"))),
    recommend("Reference images or materials", workspace.listReferences(slug).length > 0),
  ];
}

/** How far the narration may miss the brief's target length, as a part of it. */
const LENGTH_TOLERANCE = 0.25;

function scriptChecks(workspace: Workspace, slug: string): StageCheck[] {
  const script = workspace.getScript(slug);
  const { sections } = script;
  const speakers = new Set(script.speakers.map((speaker) => speaker.id));
  const exists = (rel: string): boolean => existsInside(workspace.root, rel);
  const { manual, recorded, unmastered } = manualNarration({ script, exists });
  const recording = [
    check(
      `Record audio or choose a voice for manual sections (${recorded.length}/${manual.length} recorded)`,
      recorded.length === manual.length,
    ),
    check("Finish your recorded narration (clean-up and levelling)", unmastered.length === 0),
  ];

  const target = workspace.getBrief(slug).details.targetLengthSeconds ?? 0;
  const estimate = scriptSeconds(script);
  const closeToTarget =
    target > 0 && estimate > 0 && Math.abs(estimate - target) / target <= LENGTH_TOLERANCE;
  return [
    check(
      "At least one section with narration",
      sections.some((section) => !blank(section.text)),
    ),
    check("No empty sections", sections.length > 0 && sections.every((section) => !blank(section.text))),
    check(
      "Every section has a speaker",
      sections.every((section) => speakers.has(section.speakerId)),
    ),
    ...(manual.length > 0 ? recording : []),
    recommend(`Runtime close to target (~${Math.round(estimate)}s of ${target || "?"}s)`, closeToTarget),
  ];
}

function storyboardChecks(workspace: Workspace, slug: string): StageCheck[] {
  const { scenes } = workspace.getStoryboard(slug);
  const { sections } = workspace.getScript(slug);
  const covered = new Set(scenes.flatMap((scene) => scene.sectionIds));
  return [
    check("At least one scene", scenes.length > 0),
    check(
      "Every script section is in a scene",
      sections.length > 0 && sections.every((section) => covered.has(section.id)),
    ),
    check(
      "Every scene has a key point and visual",
      scenes.every((scene) => !blank(scene.keyPoint) && !blank(scene.visual)),
    ),
    recommend(
      "Shared components planned",
      scenes.some((scene) => scene.components.length > 0),
    ),
    recommend(
      "Each scene flags how it is made",
      scenes.length > 0 && scenes.every((scene) => (scene.sources ?? []).length > 0),
    ),
    recommend(
      "Every scene has a generated frame",
      scenes.every((scene) => Boolean(scene.image)),
    ),
  ];
}

function mediaChecks(workspace: Workspace, slug: string): StageCheck[] {
  const exists = (rel: string | undefined): boolean => Boolean(rel) && existsInside(workspace.root, rel!);
  const { speakers, sections } = asNarrated(workspace.getScript(slug));
  const narrated = sections.filter((section) => exists(section.recording?.path) || exists(section.audio));
  const items = mediaItems(workspace.getStoryboard(slug)).filter(({ asset }) => asset.kind !== "component");
  const ready = items.filter(({ asset }) => mediaStatus(asset, exists) === "ready");
  return [
    recommend(
      "Every speaker is a voice, manual, or transcribed",
      speakers.length > 0 && speakers.every((speaker) => speakerMode(speaker) !== "unset"),
    ),
    recommend(
      `Narration ready (${narrated.length}/${sections.length} sections)`,
      sections.length > 0 && narrated.length === sections.length,
    ),
    recommend(`Media ready (${ready.length}/${items.length} items)`, ready.length === items.length),
  ];
}

function videoChecks(workspace: Workspace, slug: string): StageCheck[] {
  const result = validateVideoFile({ manifestPath: path.join(workspace.videoDir(slug), "video.json") });
  const clips = result.ok ? result.manifest.tracks.flatMap((track) => track.clips).length : 0;
  const scenes = workspace.getStoryboard(slug).scenes.length;
  return [
    check("Timeline is valid", result.ok),
    recommend("A clip for every storyboard scene", scenes > 0 && clips >= scenes),
  ];
}

const blank = (text: string | undefined): boolean => !text?.trim();
