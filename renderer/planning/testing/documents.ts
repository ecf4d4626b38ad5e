import { stableJson } from "../../../src/shared/base/hash.ts";
import { DEFAULT_DETAILS, type Brief } from "../../../src/shared/workspace/brief.ts";
import { repairScript, repairStoryboard } from "../../../src/shared/workspace/repair.ts";
import type { Script, ScriptSection, Speaker } from "../../../src/shared/workspace/script.ts";
import type { Scene, Storyboard } from "../../../src/shared/workspace/storyboard.ts";
import { workspaceAnswers } from "../../testing/answers.ts";
import type { Answers } from "../../testing/bridge.ts";
import { workflow } from "../../testing/fixtures.ts";

/** The files of the video "trip", as a scripted process holds them. */
export interface Documents {
  brief: Brief;
  script: Script;
  storyboard: Storyboard;
}

export const brief = (body: string): Brief => ({ title: "Trip", details: { ...DEFAULT_DETAILS }, body });

export const voice = (name: string): Speaker => ({
  id: name.toLowerCase(),
  name,
  kind: "voice",
  voiceId: `id-${name}`,
  voiceName: name,
});
export const person = (name: string): Speaker => ({ id: name.toLowerCase(), name, kind: "manual" });

export const section = (
  id: string,
  speakerId: string,
  patch: Partial<ScriptSection> = {},
): ScriptSection => ({ id, speakerId, text: `Words of ${id}.`, ...patch });

export const script = (
  speakers: Speaker[],
  sections: ScriptSection[],
  patch: Partial<Script> = {},
): Script => ({ title: "Trip", speakers, sections, ...patch });

export const scene = (id: string, patch: Partial<Scene> = {}): Scene => ({
  id,
  title: id,
  sectionIds: [],
  keyPoint: "",
  visual: "",
  onScreenText: "",
  components: [],
  ...patch,
});

/** What a section has once it is narrated, or recorded. */
export const NARRATED = { audio: "assets/tone.wav", alignment: "assets/tone.json", durationSeconds: 2 };
export const RECORDED = {
  ...NARRATED,
  text: "As spoken.",
  take: { id: "t", scriptText: "As written.", recordedAt: "2025-01-01" },
};

export const RECORDING = {
  path: "assets/tone.wav",
  kind: "audio",
  transcript: "words.json",
  transcribedAt: "2025-01-01T00:00:00Z",
  durationSeconds: 20,
} as const;
export const slice = (start: number, end: number) => ({ recording: { path: RECORDING.path, start, end } });

/** A workspace that opens on the tab of this stage. Its saves honour their base, as the process's do. */
export function planningAnswers(stage: keyof Documents, given: Partial<Documents>) {
  const documents: Documents = {
    brief: brief(""),
    script: script([], []),
    storyboard: { scenes: [] },
    ...given,
  };
  const read = {
    brief: () => documents.brief,
    script: () => repairScript(documents.script),
    storyboard: () => repairStoryboard(documents.storyboard),
  };
  const save =
    <Name extends keyof Documents>(name: Name) =>
    (_slug: string, value: Documents[Name], base?: Documents[Name]) => {
      const written = !base || stableJson(base) === stableJson(read[name]());
      if (written) documents[name] = JSON.parse(JSON.stringify(value));
      return { written, stored: read[name]() as Documents[Name] };
    };
  const answers: Answers = workspaceAnswers({
    "workflow:status": (slug) => workflow(slug, ["brief", "script", "storyboard"].indexOf(stage)),
    "videos:listReferences": () => [],
    "videos:getBrief": read.brief,
    "videos:getScript": read.script,
    "videos:getStoryboard": read.storyboard,
    "videos:saveBrief": save("brief"),
    "videos:saveScript": save("script"),
    "videos:saveStoryboard": save("storyboard"),
  });
  return { documents, answers };
}
