/**
 * Editing a video's timeline. Every operation returns a new value and leaves what it was given as it is;
 * what it doesn't touch is shared. One that can't be carried out throws.
 *
 * "Scene" in the names of operations stands for any clip; `isSceneClip` tells the nested timelines.
 */
export * from "./focus.ts";
export * from "./frame-rate.ts";
export * from "./placement.ts";
export * from "./clip-edits.ts";
export * from "./track-edits.ts";
export * from "./prop-overrides.ts";
export * from "./equality.ts";
