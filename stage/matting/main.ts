import { mattingLoop } from "./loop.ts";

// The runtime's threads load this script too.
if (typeof document !== "undefined") void mattingLoop();
