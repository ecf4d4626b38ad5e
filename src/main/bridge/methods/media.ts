/** The methods that render a frame, or read and edit media files, on this computer. None has a gate. */
import { asPlainObject } from "../../../shared/base/objects.ts";
import { AgentFailure } from "../failure.ts";
import type { Method, Params } from "./method.ts";
import { asText, list, num, str, videoOf } from "./params.ts";
import { located, runTool } from "./run-tool.ts";

export const still: Method = async (context, params) => {
  const { ws } = context;
  const video = videoOf(ws, params);
  const clip = str(params, "clip");
  const time = clip ? undefined : num(params, "time");
  const result = await runTool(context, "render_still", {
    video,
    frame:
      time === undefined ? num(params, "frame") : Math.max(0, Math.round(time * ws.summarise(video).fps)),
    clip,
    position: str(params, "position", { fallback: "middle" }),
    format: str(params, "format"),
  });
  const errors = result.runtimeErrors?.join("; ");
  const warnings = errors ? [`This frame is an error card, not a finished scene: ${errors}`] : [];
  return { data: located(ws, result), warnings: [...warnings, ...(result.missing ?? [])] };
};

export const mediaProbe: Method = async (context, params) => ({
  data: await runTool(context, "probe_media", { path: str(params, "path", { required: true }) }),
});

export const mediaAnalyze: Method = async (context, params) => {
  const result = await runTool(context, "analyze_media", {
    path: str(params, "path", { required: true }),
    checks: list(params, "check"),
    silenceDb: num(params, "silence-db"),
    minSilence: num(params, "min-silence"),
    sceneThreshold: num(params, "scene-threshold"),
    frames: num(params, "frames"),
  });
  const images = result.images?.map((image) => located(context.ws, image));
  return {
    data: { ...result, images },
    next: images?.length ? ["Open the image files to look at them."] : [],
  };
};

const TEXT_SETTINGS = ["audio", "format", "aspect", "transition"];
const NUMBER_SETTINGS = ["start", "end", "factor", "width", "height", "duration"];

export const mediaEdit: Method = async (context, params) => {
  const operation = str(params, "operation", { required: true });
  const inputs = list(params, "input");
  const edit: Params = { ...jsonParams(params), operation };
  if (operation === "concat") edit.inputs = inputs;
  else if (inputs.length === 1) edit.input = inputs[0];
  else throw new AgentFailure("USAGE", `${operation} takes one --input.`);
  for (const key of TEXT_SETTINGS) if (str(params, key)) edit[key] = str(params, key);
  for (const key of NUMBER_SETTINGS) if (num(params, key) !== undefined) edit[key] = num(params, key);
  const result = await runTool(context, "edit_media", { edit, output: str(params, "output") });
  return { data: located(context.ws, result) };
};

function jsonParams(params: Params): Params {
  try {
    const settings = asPlainObject(JSON.parse(str(params, "params", { fallback: "{}" })));
    if (settings) return settings;
  } catch {
    // The sentence below shows what is wanted.
  }
  throw new AgentFailure("USAGE", `--params must be a JSON object, e.g. '{"normalizeLufs":-16}'.`);
}

export const ffmpeg: Method = async (context, params) => {
  const result = await runTool(context, "run_ffmpeg", {
    inputs: list(params, "input"),
    args: Array.isArray(params.args) ? params.args.map(asText) : [],
    output: str(params, "output", { required: true }),
  });
  return { data: located(context.ws, result) };
};
