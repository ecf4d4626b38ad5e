import type { ImageTier, ModelTier } from "../app/settings.ts";

/** How a model tier is offered to the user. Ratings run from 1 to 5: higher is faster, better or dearer. */
export interface TierInfo {
  name: string;
  summary: string;
  highlights: readonly [string, string, string];
  speed: number;
  quality: number;
  cost: number;
}

export const TIER_INFO: Readonly<Record<ModelTier, TierInfo>> = {
  fast: {
    name: "Fast",
    summary: "Quick and economical for ideas, drafts and simple videos.",
    highlights: [
      "Great for drafts and experimentation",
      "Simple animations and straightforward scenes",
      "Fast replies so you can iterate quickly",
    ],
    speed: 5,
    quality: 1,
    cost: 1,
  },
  quality: {
    name: "Quality",
    summary: "The best balance of quality, speed and cost for most finished videos.",
    highlights: [
      "Stronger composition, animation and creative decisions",
      "Great for polished, share-ready videos",
      "Right for most video projects",
    ],
    speed: 3,
    quality: 4,
    cost: 2,
  },
  ultimate: {
    name: "Advanced",
    summary: "The highest quality ceiling, for complex or high-impact videos.",
    highlights: [
      "Strongest creative quality",
      "Solves difficult compositions and sophisticated motion",
      "Use when quality matters more than generation cost",
    ],
    speed: 1,
    quality: 5,
    cost: 5,
  },
};

export const IMAGE_TIER_INFO: Readonly<Record<ImageTier, TierInfo>> = {
  fast: {
    name: "Fast",
    summary: "Quick and economical for ideas, drafts and simple images.",
    highlights: [
      "Great for concepts and storyboard drafts",
      "Good for simple scenes and compositions",
      "Low cost, so you can iterate freely",
    ],
    speed: 5,
    quality: 3,
    cost: 1,
  },
  balanced: {
    name: "Balanced",
    summary: "Great image quality for most use cases.",
    highlights: [
      "Higher detail and better composition",
      "Accurate text and more consistent frames",
      "Good for finished storyboards and media",
    ],
    speed: 4,
    quality: 4,
    cost: 2,
  },
  high: {
    name: "High Quality",
    summary: "Higher fidelity and more detailed images.",
    highlights: [
      "Better detail, lighting and composition",
      "Handles complex scenes and multiple subjects",
      "Follows detailed art direction closely",
    ],
    speed: 3,
    quality: 4,
    cost: 3,
  },
  ultimate: {
    name: "Ultimate",
    summary: "The highest quality ceiling, for hero images and brand work.",
    highlights: [
      "Top-rated image quality and prompt accuracy",
      "Precise edits that keep the board consistent",
      "Use when quality matters more than cost",
    ],
    speed: 2,
    quality: 5,
    cost: 5,
  },
};

/** The gateway model that serves each of the assistant's tiers. */
export const TIER_MODELS: Readonly<Record<ModelTier, string>> = {
  fast: "deepseek/deepseek-v4.1-flash",
  quality: "openai/gpt-6.1-sol",
  ultimate: "anthropic/claude-opus-5.5",
};

/** The gateway model of small side calls, which never hold up a chat turn. */
export const FAST_MODEL = "google/gemini-3.5-flash";
