import {
  AudioLines,
  AudioWaveform,
  Boxes,
  Clapperboard,
  File,
  Image,
  Music,
  WandSparkles,
  type LucideIcon,
} from "lucide-react";
import type { BackgroundStatus } from "../../../src/shared/media/background-jobs.ts";
import type { ChatReference } from "../../../src/shared/assistant/attachments.ts";
import type { MediaItemKind, MediaStatus, Scene } from "../../../src/shared/workspace/storyboard.ts";
import type { AudioItem } from "../../shell/kit/index.ts";
import { previewKindFor } from "../../shell/kit/preview/preview-kind.ts";

export type EntryKind = MediaItemKind | "narration";

/** One card or row: the narration of a script section, or a media item of the storyboard. */
export interface MediaEntry {
  /** The item's id, or the `narrationId` of the section. */
  id: string;
  kind: EntryKind;
  title: string;
  detail: string;
  /** Short facts, which the search finds too. */
  meta: string[];
  status: MediaStatus;
  /** Only while the file is there. */
  path?: string;
  /** Bytes. */
  size?: number;
  /** The seconds of the file that it stands for; the whole file without one. */
  slice?: AudioItem["slice"];
  /** A length that is known without reading the file. */
  durationSeconds?: number;
  /** The address of a component's picture. */
  thumbnail?: string;
  background?: EntryBackground;
  /** What was asked for and isn't in the generated file, and why. */
  warning?: string;
  sceneId: string | null;
  /** From 1. */
  sceneNumber: number | null;
  /** Narration whose section is in no scene. */
  loose: boolean;
  /** It can change its scene and be removed. */
  movable: boolean;
  busy: boolean;
  /** What a drag into the assistant's prompt carries. */
  reference: ChatReference;
  /** The way to the file that it lacks. */
  primary?: { label: string; icon: LucideIcon; onClick: () => void };
  menu: EntryAction[];
}

export interface EntryBackground {
  label: string;
  state: "pending" | "busy" | "error" | "ready";
  /** While busy. The badge follows the job's progress from here. */
  status?: BackgroundStatus;
}

export interface EntryAction {
  label: string;
  icon?: LucideIcon;
  onSelect: () => void;
  /** A divider stands above it. */
  separated?: boolean;
  destructive?: boolean;
}

export const KIND_LABELS: Record<EntryKind, string> = {
  narration: "Narration",
  image: "Image",
  "generated-video": "AI video",
  video: "Footage",
  music: "Music",
  sound: "Sound effect",
  component: "Component",
  reference: "File",
};

export const KIND_ICONS: Record<EntryKind, LucideIcon> = {
  narration: AudioLines,
  image: Image,
  "generated-video": WandSparkles,
  video: Clapperboard,
  music: Music,
  sound: AudioWaveform,
  component: Boxes,
  reference: File,
};

export const isAudioKind = (kind: EntryKind) => kind === "narration" || kind === "music" || kind === "sound";

/** Music is heard, also from a file that could hold a picture. */
export const previewKindOf = ({ kind, path = "" }: Pick<MediaEntry, "kind" | "path">) =>
  path && (kind === "music" || kind === "sound") ? "audio" : previewKindFor(path);

/** Narration is known by its words. */
export const entryName = ({ kind, title, detail }: MediaEntry) => (kind === "narration" && detail) || title;

export const numberedScene = (scene: Scene, index: number) =>
  `Scene ${index + 1}: ${scene.title || "Untitled"}`;

export function sceneLabel(entry: MediaEntry, scenes: readonly Scene[]): string {
  if (entry.loose) return "Not in a scene";
  const index = scenes.findIndex(({ id }) => id === entry.sceneId);
  return index < 0 ? "Whole video" : numberedScene(scenes[index]!, index);
}

/** The facts that are known, on one line. */
export const joinFacts = (...facts: (string | false | undefined)[]) => facts.filter(Boolean).join(" · ");
