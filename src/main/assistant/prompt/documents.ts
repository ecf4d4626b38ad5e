/** The focused video's documents as short texts for the model. Free text is clipped, and a broken file throws. */
import { countWords, formatSeconds, speakingSeconds } from "../../../shared/base/times.ts";
import {
  asNarrated,
  speakerMode,
  type Script,
  type ScriptSection,
  type Speaker,
} from "../../../shared/workspace/script.ts";
import type { MediaItem, Scene } from "../../../shared/workspace/storyboard.ts";
import { videoPaths, type VideoClip, type VideoDetail } from "../../../shared/workspace/videos.ts";
import type { StageId } from "../../../shared/workspace/workflow.ts";
import { liveDiagnostics } from "../../studio/index.ts";
import { existsInside, type Workspace } from "../../workspace/index.ts";
import { requireOwnFile } from "../paths.ts";
import { joined, lines, orNull } from "../texts.ts";

const MAX_TEXT = 4000;
const MAX_APPROVED_BRIEF = 1500;
const MAX_PROPS = 360;
const MAX_PROBLEMS = 12;

function clipText(text: string, limit = MAX_TEXT): string {
  const trimmed = text.trim();
  return trimmed.length <= limit
    ? trimmed
    : `${trimmed.slice(0, limit)}… (truncated; read the file for the rest)`;
}

export function briefBlock(workspace: Workspace, slug: string, stage: StageId | null): string {
  const rel = videoPaths(slug).brief;
  if (!existsInside(workspace.root, rel)) return `Brief (${rel}): not written yet.`;
  requireOwnFile(workspace.root, rel);
  const { title, details, body } = workspace.getBrief(slug);
  const references = orNull(() => workspace.listReferences(slug)) ?? [];
  const isBeingWritten = !stage || stage === "brief";
  return lines(
    `Brief (${rel}):`,
    `- Title: ${title || "(none)"}`,
    `- Target length: ${details.targetLengthSeconds ? formatSeconds(details.targetLengthSeconds) : "not set"}`,
    `- Platform: ${details.platform || "(none)"}`,
    `- Audience: ${details.audience || "(none)"}`,
    `- Tone: ${details.tone || "(none)"}`,
    `- References: ${references.map(({ path }) => path).join(", ") || "(none)"}`,
    isBeingWritten ? "Body:" : "Body (clipped; read_brief for the full text):",
    clipText(body, isBeingWritten ? MAX_TEXT : MAX_APPROVED_BRIEF) || "(empty)",
  );
}

// ── Script ──────────────────────────────────────────────────────────────────────────────────────────────

export function scriptBlock(workspace: Workspace, slug: string, stage: StageId | null): string {
  const rel = videoPaths(slug).script;
  if (!existsInside(workspace.root, rel)) return `Script (${rel}): not written yet.`;
  requireOwnFile(workspace.root, rel);
  const { speakers, sections, recording } = asNarrated(workspace.getScript(slug));
  const words = sections.reduce((sum, { text }) => sum + countWords(text), 0);
  const narrated = sections.reduce((sum, { durationSeconds }) => sum + (durationSeconds ?? 0), 0);
  const hasTimings = !stage || stage === "media" || stage === "video";
  const sectionLines = sections.flatMap((section) => [
    sectionLine(
      section,
      speakers.find(({ id }) => id === section.speakerId),
    ),
    hasTimings && timingsLine(section),
  ]);
  return lines(
    `Script (${rel}):`,
    recording && recordingLine(recording),
    `- Speakers: ${speakers.map((speaker) => `${speaker.name} (${voiceOf(speaker)})`).join(", ") || "(none)"}`,
    `- ${sections.length} sections, ${words} words (~${formatSeconds(speakingSeconds(words))} at 150 wpm)` +
      (narrated > 0 ? `; narrated ${formatSeconds(narrated)}` : ""),
    lines(...sectionLines) || "- (no sections yet)",
  );
}

const slice = ({ start, end }: { start: number; end: number }) => `${start.toFixed(2)}–${end.toFixed(2)}s`;

const recordingLine = ({ kind, path, transcript, removed }: NonNullable<Script["recording"]>) =>
  `- Narration is the user's own ${kind} (${path}), transcribed with ElevenLabs. Transcribed sections are that recording: ` +
  `their timing is where they sit in the file. Full word timings: ${transcript}.` +
  (removed?.length ? ` Deleted by the user (retakes), cut these out: ${removed.map(slice).join(", ")}.` : "");

function voiceOf(speaker: Speaker | undefined): string {
  if (speaker?.kind === "manual" || speaker?.kind === "transcription") return speaker.kind;
  return speaker?.voiceName || (speaker?.voiceId ? "voice set" : "no voice");
}

const sectionLine = (section: ScriptSection, speaker: Speaker | undefined) =>
  `- [${section.id}] ${speaker?.name ?? section.speakerId} (${voiceOf(speaker)}): ` +
  `${clipText(section.text, 800) || "(empty)"} — ${audioNote(section, speaker)}`;

function audioNote(
  { recording, take, audio, durationSeconds }: ScriptSection,
  speaker: Speaker | undefined,
): string {
  if (recording) {
    return `from the user's recording ${recording.path} at ${slice(recording)} (locked: don't change its words, speaker, or timing)`;
  }
  const duration = typeof durationSeconds === "number" && formatSeconds(durationSeconds);
  if (take && audio) {
    const files = joined(
      ", ",
      audio,
      take.video && `camera video ${take.video}`,
      !take.masteredAt && "not levelled yet",
    );
    return joined(
      " ",
      "recorded by the user",
      duration,
      `(${files}) (locked: don't change its words, speaker, or audio)`,
    );
  }
  if (audio) return `narrated ${duration || "duration unknown"} (${audio})`;
  if (speaker?.kind === "manual") {
    return "waiting for the user to record it (Record narration on the Script tab)";
  }
  return speakerMode(speaker) === "unset" ? "not narrated, as its speaker has no voice" : "no narration yet";
}

function timingsLine({ transcript }: ScriptSection): string {
  const words = transcript?.map(({ text, start, end }) => `${text} ${start.toFixed(2)}-${end.toFixed(2)}`);
  return words?.length ? `  Timings (seconds): ${clipText(words.join(" "), 1200)}` : "";
}

// ── Storyboard ──────────────────────────────────────────────────────────────────────────────────────────

export function storyboardBlock(workspace: Workspace, slug: string): string {
  const rel = videoPaths(slug).storyboard;
  if (!existsInside(workspace.root, rel)) return `Storyboard (${rel}): not written yet.`;
  requireOwnFile(workspace.root, rel);
  const { scenes, media = [] } = workspace.getStoryboard(slug);
  if (scenes.length === 0) return `Storyboard (${rel}): no scenes yet.`;
  return lines(
    `Storyboard (${rel}):`,
    ...scenes.map(sceneLine),
    media.length > 0 && "Whole-video media:",
    ...media.map((item) => `- ${assetSummary(item)}`),
  );
}

const sceneLine = (scene: Scene) =>
  [
    `- ${scene.title || "(untitled)"} (${scene.id}): ${clipText(scene.keyPoint, 240) || "(no key point)"}`,
    `Sections: ${scene.sectionIds.join(", ") || "(none)"} · Made with: ${scene.sources?.join(", ") || "component (default)"}`,
    `Components: ${scene.components.join(", ") || "(none planned)"}`,
    `Assets: ${clipText((scene.assets ?? []).map(assetSummary).join("; "), 1200) || "(none listed)"}`,
    `Visual: ${clipText(scene.visual, 400) || "(none)"}`,
    joined(
      " Notes: ",
      `On screen: ${clipText(scene.onScreenText, 200) || "(none)"}`,
      clipText(scene.notes ?? "", 300),
    ),
    `Frame: ${scene.image || "(not generated yet)"}`,
  ].join("\n  ");

function assetSummary({ kind, title, path, sectionId, detail }: MediaItem): string {
  const place = joined(", ", path, sectionId && `section ${sectionId}`);
  return joined(" — ", `${kind}: ${title || "(untitled)"}${place && ` (${place})`}`, detail.trim());
}

// ── Timeline ────────────────────────────────────────────────────────────────────────────────────────────

export function timelineBlock(video: VideoDetail): string {
  const head = `Timeline (${videoPaths(video.slug).manifest})`;
  if (video.error) return `${head}: INVALID — ${video.error.split("\n")[0]}`;
  if (video.tracks.length === 0) return `${head}: no tracks yet.`;
  const fps = video.fps || 30;
  return lines(
    `${head}, ${fps} fps, ${formatSeconds(video.durationInFrames / fps)}:`,
    ...video.tracks.flatMap(({ id, title, clips }) => [
      `Track "${title || id}" (${id})`,
      lines(...clips.map((clip) => clipLine(clip, fps))) || "  - (empty)",
    ]),
  );
}

function clipLine(
  { id, title, type, component, startFrame, durationInFrames, props = {} }: VideoClip,
  fps: number,
) {
  const kind = type === "scene" ? "scene (nested tracks inside)" : component || "component";
  const span = `${formatSeconds(startFrame / fps)}–${formatSeconds((startFrame + durationInFrames) / fps)}`;
  const shown = Object.keys(props).length > 0 ? ` props ${clipText(JSON.stringify(props), MAX_PROPS)}` : "";
  return `  - ${title || "(untitled)"} (${id}) ${kind} · ${span}${shown}`;
}

export function problemsBlock(workspace: Workspace, video: string): string {
  const problems = liveDiagnostics({ workspace, video });
  if (!problems) return "Preview problems: the Video tab is not open, so there is no live preview.";
  if (problems.length === 0) return "Preview problems: none in the open Video tab.";
  return lines(
    "Preview problems (live Video tab):",
    ...problems.slice(0, MAX_PROBLEMS).map(({ severity, source, file, line, clipId, message }) => {
      const where = joined(", ", file, line !== undefined && `line ${line}`, clipId && `clip ${clipId}`);
      return `- ${joined(" ", `${severity} (${source})`, where)}: ${message}`;
    }),
    problems.length > MAX_PROBLEMS && `- …and ${problems.length - MAX_PROBLEMS} more`,
  );
}
