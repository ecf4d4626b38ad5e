import type { CleanupSettings } from "./cleanup.ts";
import type { TakeEdits } from "./take-edits.ts";

export interface NarrationOptions {
  recordVideo?: boolean;
  combine?: boolean;
  cameraId?: string;
  micId?: string;
  outputId?: string;
  cleanup?: CleanupSettings;
  cleanupPreset?: string;
}

/** One recorded take of a section; its paths are in the workspace. */
export interface NarrationTake {
  id: string;
  recordedAt: string;
  audio: string;
  video?: string;
  durationSeconds: number;
  transcript?: string;
  language?: string;
}

export interface NarrationEntry {
  sectionId: string;
  status: "recorded" | "transcribing" | "editing" | "kept" | "mastered";
  /** The section's text when the take was recorded. */
  scriptText: string;
  speakerId: string;
  take: NarrationTake;
  edits: TakeEdits;
  /** Names the edits that were last committed. */
  committedHash?: string;
  scriptChanged?: boolean;
  /** The section's audio was replaced by a file; the take no longer feeds it. */
  detached?: boolean;
  error?: string;
}

/** A video's recording state, kept in its narration folder. */
export interface NarrationSession {
  version: 1;
  options: NarrationOptions;
  sections: Record<string, NarrationEntry>;
  finishedAt?: string;
  masteredWith?: CleanupSettings;
  /** The voice-training file. */
  combined?: string;
  combinedQuality?: TrainingQuality;
}

/** What was measured in the voice-training file. */
export interface TrainingQuality {
  durationSeconds: number;
  noiseFloorDb: number | null;
  /** How many sections were recorded so loud that they clip. */
  clippedSections: number;
}

/** One section that a person records. */
export interface NarrationStep {
  sectionId: string;
  /** Place among the recorded sections, from 0. */
  index: number;
  total: number;
  speakerId: string;
  speakerName: string;
  text: string;
  estimateSeconds: number;
  durationSeconds?: number;
  state: "not-recorded" | "recorded" | "needs-review" | "done";
  audio?: string;
  video?: string;
  /** Of the take that was committed into the script; absent when the audio came from elsewhere. */
  takeId?: string;
  mastered: boolean;
  session?: NarrationEntry;
}

export interface NarrationSnapshot {
  slug: string;
  title: string;
  steps: NarrationStep[];
  session: NarrationSession;
}

/** How a long narration job gets on. */
export type NarrationProgress = { slug: string; message?: string } & (
  | { job: "transcribe" | "commit"; sectionId: string; state: "running" | "done" | "error" }
  | {
      job: "finish";
      state: "running" | "done" | "error";
      step?: "cleanup" | "normalise" | "video" | "combine";
      /** Units of the step, done and to do. */
      done?: number;
      total?: number;
      /** Share of the whole job, from 0 to 1. */
      fraction?: number;
    }
);

/** A section's sound before and after clean-up, as workspace paths. */
export interface CleanupPreview {
  original: string;
  cleaned: string;
  /** Differs for each preview, so that a page loads the file again. */
  version: string;
}

export interface FinishedTake {
  /** Why the take isn't saved yet. It stays open, to be finished again or cancelled. */
  unsaved?: string;
  /** The camera was recorded, but only the sound could be kept. */
  lacksPicture?: boolean;
}

export interface BeginTakeInput {
  video?: boolean;
  /** Deletes the section's present recording first. */
  replace?: boolean;
  /** With it, the take also records lossless samples. */
  sampleRate?: number;
}
