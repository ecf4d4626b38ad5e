/** The bridge's methods by name. They load with the first request. */
import { setupAgentAccess } from "../../agent-docs/index.ts";
import { setupOptions } from "../launcher.ts";
import { check } from "./check.ts";
import { exportStart, jobs } from "./export.ts";
import {
  framesGenerate,
  imageAttach,
  imageGenerate,
  mediaGenerate,
  narrationGenerate,
  transcribe,
} from "./generate.ts";
import { ffmpeg, mediaAnalyze, mediaEdit, mediaProbe, still } from "./media.ts";
import type { Method } from "./method.ts";
import { approveRequest, createVideo, status } from "./workflow.ts";

const setup: Method = ({ host, ws }) => {
  const data = setupAgentAccess(ws, setupOptions(host.installation));
  return { data, warnings: data.skipped.map(({ path, reason }) => `${path}: ${reason}`) };
};

export const HANDLERS: ReadonlyMap<string, Method> = new Map([
  ["status", status],
  ["check", check],
  ["still", still],
  ["video.create", createVideo],
  ["narration.generate", narrationGenerate],
  ["image.generate", imageGenerate],
  ["image.attach", imageAttach],
  ["frames.generate", framesGenerate],
  ["media.generate", mediaGenerate],
  ["media.probe", mediaProbe],
  ["media.analyze", mediaAnalyze],
  ["media.edit", mediaEdit],
  ["ffmpeg", ffmpeg],
  ["transcribe", transcribe],
  ["approve.request", approveRequest],
  ["export", exportStart],
  ["jobs", jobs],
  ["setup", setup],
]);
