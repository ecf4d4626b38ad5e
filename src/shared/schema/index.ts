/** The video manifest for the privileged process: all that pages have, and the checks that read the disk. */
export * from "./manifest.ts";
export * from "./placements.ts";
export * from "./validation.ts";
export * from "./files.ts";
