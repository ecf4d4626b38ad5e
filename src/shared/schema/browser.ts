/** The video manifest for code that also runs in pages: its record, its rules, and where clips lie in time. */
import "./no-code-generation.ts";

export * from "./manifest.ts";
export * from "./placements.ts";
export * from "./validation.ts";
