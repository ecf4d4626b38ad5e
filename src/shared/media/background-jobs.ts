import type { BackgroundEffect } from "../background.ts";
import type { ImageTier } from "../app/settings.ts";

/** How far the processing of one footage file under one effect has come. */
export interface BackgroundStatus {
  /** The folder of the workspace: a copy of it has the same keys. */
  root: string;
  /** Names footage, effect and settings together; empty when a file is missing. */
  key: string;
  src: string;
  state: "queued" | "preparing" | "matting" | "compositing" | "ready" | "cancelled" | "error";
  /** From 0 to 1. */
  progress: number;
  message?: string;
  device?: "gpu" | "cpu";
  error?: string;
  /** A short motion preview, not the whole footage. */
  preview?: boolean;
}

export interface FootageReport {
  width: number;
  height: number;
  fps: number;
  /** Seconds. */
  duration: number;
  hdr: boolean;
  warnings: string[];
}

/** One frame, as JPEG data URLs. */
export interface BackgroundStill {
  image: string;
  original: string;
  matte: string;
  width: number;
  height: number;
  /** Made with the stored matte, not with a quick one. */
  exact: boolean;
}

/** A short range, as media addresses. */
export interface BackgroundPreview {
  video: string;
  matte: string;
  original: string;
  startSeconds: number;
  seconds: number;
}

export interface MattingModelInfo {
  id: string;
  name: string;
  summary: string;
  needsPlate: boolean;
  installed: boolean;
}

export interface BackgroundGenerationInput {
  kind: "enhance" | "replace";
  prompt?: string;
  tier?: ImageTier;
  /** Seconds of the footage. */
  referenceTime?: number;
  effect?: BackgroundEffect;
}
