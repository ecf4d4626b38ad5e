import { randomUUID } from "node:crypto";
import fs from "node:fs";
import path from "node:path";
import { sound } from "./fixtures.ts";

/**
 * Returns the browser's switches for a fake camera, and a fake microphone that keeps "speaking" at a good level. That
 * microphone gives 44,100 Hz in two channels, whatever is asked.
 */
export function fakeDevices(): string[] {
  const file = path.join(import.meta.dirname, "../../../build/microphone.wav");
  if (!fs.existsSync(file)) {
    // Tests that run side by side mustn't read half of it.
    const staged = `${file}.${randomUUID()}`;
    fs.writeFileSync(staged, sound(2, 44_100));
    fs.renameSync(staged, file);
  }
  return ["--use-fake-device-for-media-stream=fps=30", `--use-file-for-fake-audio-capture=${file}`];
}
