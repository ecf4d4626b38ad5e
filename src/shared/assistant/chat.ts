import type { ModelTier } from "../app/settings.ts";

/** A message in the form in which a conversation keeps it. */
export interface ChatMessage {
  id: string;
  role: "system" | "user" | "assistant";
  parts: { type: string; [field: string]: unknown }[];
  metadata?: Record<string, unknown>;
}

export interface ConversationSummary {
  id: string;
  title: string;
  video: string | null;
  model: string | null;
  createdAt: string;
  updatedAt: string;
  messageCount: number;
}

/** The user's answer to something that a tool offered. */
export interface ToolDecision {
  status: "accepted" | "declined";
  reason?: string;
  at: string;
}

export interface PresenceClip {
  id: string;
  title: string;
  kind: "scene" | "element";
  /** As written in the video's manifest. */
  component?: string;
  trackId: string;
  trackTitle: string;
  startFrame: number;
  durationInFrames: number;
}

/** What the user looks at in the Video tab. */
export interface StudioPresence {
  format: string;
  frame: number;
  durationInFrames: number;
  fps: number;
  playing: boolean;
  playheadScope: "element" | "scene" | "video";
  unsaved: boolean;
  selectedClip?: PresenceClip;
  selectedLocalFrame?: number;
  isolatedClip?: PresenceClip;
  /** The scenes stepped into, outermost first. */
  focus: { id: string; title: string }[];
  atPlayhead: PresenceClip[];
  panel: "timeline" | "problems";
}

/** The component that is open in the Components tab. */
export interface ComponentPresence {
  path: string;
  name: string;
  unsaved: boolean;
  usages: { video: string; videoTitle: string; clipId: string; clipTitle: string }[];
  /** Null while the preview is closed. `propsFrom` is the clip whose props it shows. */
  preview: {
    frame: number;
    durationInFrames: number;
    fps: number;
    playing: boolean;
    propsFrom: { video: string; clipId: string; clipTitle: string } | null;
  } | null;
  compileError: string | null;
  runtimeError: string | null;
}

export interface ChatStartRequest {
  streamId: string;
  conversationId: string;
  messages: ChatMessage[];
  tier: ModelTier;
  video: string | null;
  /** The body tab on show. */
  view: string;
  studio: StudioPresence | null;
  component: ComponentPresence | null;
}

/** One piece of the assistant's answer as it streams in. */
export interface ChatChunk {
  type: string;
  [field: string]: unknown;
}

export interface ErrorReport {
  reference: string;
  type: string;
  message: string;
  at: string;
  conversationId: string;
  tier: ModelTier | null;
  video: string | null;
  videoTitle: string | null;
  stage: string | null;
  view: string;
}

export const NEXT_STEP_ICONS = [
  "build",
  "timing",
  "question",
  "media",
  "script",
  "storyboard",
  "brief",
  "check",
  "edit",
  "voice",
  "style",
] as const;

export interface NextStep {
  title: string;
  detail: string;
  prompt: string;
  icon: (typeof NEXT_STEP_ICONS)[number];
}
