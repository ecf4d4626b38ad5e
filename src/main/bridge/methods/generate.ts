/**
 * The methods that work through the service. Each refuses in one order: unknown ids, a locked stage, nothing to do,
 * the account, and last the missing `confirm`, with a preview for the user.
 */
import fs from "node:fs";
import { basename } from "node:path";
import { plural } from "../../../shared/base/plural.ts";
import { resolveVideoSettings, snapDuration } from "../../../shared/media/video-models.ts";
import { sectionsToNarrate, whyNotNarrated, type Script } from "../../../shared/workspace/script.ts";
import {
  mediaItems,
  mediaStatus,
  type MediaPlace,
  type Storyboard,
} from "../../../shared/workspace/storyboard.ts";
import { videoPaths } from "../../../shared/workspace/videos.ts";
import { quoteShell } from "../../agent-docs/index.ts";
import { existsInside, resolveInside } from "../../workspace/index.ts";
import { AgentFailure } from "../failure.ts";
import { requireConfirm, requireStage } from "./gates.ts";
import type { BridgeResult, Method } from "./method.ts";
import { commandLine, list, str, videoOf } from "./params.ts";
import { located, runTool } from "./run-tool.ts";

export const narrationGenerate: Method = async (context, params) => {
  const { ws } = context;
  const video = videoOf(ws, params);
  const script = ws.getScript(video);
  const ids = list(params, "section");
  requireKnown(ids, script.sections, "script section");
  const chosen = sectionsToNarrate({ script, ids, exists: (file) => existsInside(ws.root, file) });
  const targets = chosen.filter((section) => !whyNotNarrated(script, section));
  requireStage(ws, video, "media");
  if (targets.length === 0) return nothingToDo("every section with a voice already has narration");

  const sections = targets.map(({ id, text }) => ({ id, characters: text.length }));
  const preview = {
    sections,
    characters: sections.reduce((sum, { characters }) => sum + characters, 0),
    skipped: chosen.filter((section) => !targets.includes(section)).map(({ id }) => id),
  };
  await requireConfirm(
    params,
    preview,
    commandLine(command("narration generate", video), params, ["section"]),
  );
  context.progress({ message: `Narrating ${plural(targets.length, "section")}` });
  const data = await runTool(context, "generate_narration", { video, section_ids: ids });
  return { data, next: [reread(videoPaths(video).script)] };
};

export const imageGenerate: Method = async (context, params) => {
  const video = videoOf(context.ws, params);
  const title = str(params, "title", { required: true });
  const label = str(params, "label");
  const concept = str(params, "concept", { required: true });
  const again = commandLine(command("image generate", video), params, ["title", "label", "concept"]);
  await requireConfirm(params, { images: 1, kind: "concept image" }, again);
  context.progress({ message: "Generating the concept image" });
  const image = await runTool(context, "generate_concept_image", { video, title, label, concept });
  const attach = `${command("image attach", video)} --path ${quoteShell(image.path!)}`;
  return {
    data: located(context.ws, image),
    next: [`Open the image and show it to the user. Only if they want it in the brief: ${attach}`],
  };
};

export const imageAttach: Method = async (context, params) => ({
  data: await runTool(context, "attach_concept_image", {
    video: videoOf(context.ws, params),
    path: str(params, "path", { required: true }),
  }),
});

export const framesGenerate: Method = async (context, params) => {
  const { ws } = context;
  const video = videoOf(ws, params);
  const file = videoPaths(video).storyboard;
  const { scenes } = ws.getStoryboard(video);
  const ids = list(params, "scene");
  requireKnown(ids, scenes, "storyboard scene");
  const targets = scenes.filter(({ id, image }) => (ids.length > 0 ? ids.includes(id) : !image));
  requireStage(ws, video, "storyboard");
  if (scenes.length === 0) {
    throw new AgentFailure(
      "USAGE",
      "The storyboard has no scenes yet.",
      `Write the scenes in ${file} first.`,
    );
  }
  if (targets.length === 0) return nothingToDo("every scene has a frame (pass --scene to regenerate one)");

  const preview = { frames: targets.length, scenes: targets.map(({ id, title }) => ({ id, title })) };
  const again = commandLine(command("frames generate", video), params, ["scene", "note"]);
  await requireConfirm(params, preview, again);
  context.progress({ message: `Generating ${plural(targets.length, "storyboard frame")}` });
  const input = { video, scenes: ids, note: str(params, "note") };
  return { data: await runTool(context, "generate_storyboard_frames", input), next: [reread(file)] };
};

export const mediaGenerate: Method = async (context, params) => {
  const { ws } = context;
  const video = videoOf(ws, params);
  const board = ws.getStoryboard(video);
  const places = mediaItems(board);
  const ids = list(params, "asset");
  const assets = places.map(({ asset }) => asset);
  requireKnown(ids, assets, "media item");
  const exists = (file: string) => existsInside(ws.root, file);
  const targets = places.filter(({ asset }) =>
    ids.length > 0 ? ids.includes(asset.id) : mediaStatus(asset, exists) === "generate",
  );
  requireStage(ws, video, "media");
  if (targets.length === 0) {
    return nothingToDo("every media item that can be generated has a file (pass --asset to regenerate one)");
  }

  const script = ws.getScript(video);
  const preview = { items: targets.map((place) => previewItem(place, board, script)) };
  const again = commandLine(command("media generate", video), params, [
    "asset",
    "note",
    "model",
    "resolution",
  ]);
  await requireConfirm(params, preview, again);
  context.progress({ message: `Generating ${plural(targets.length, "media item")}` });
  const data = await runTool(context, "generate_media", {
    video,
    asset_ids: ids,
    note: str(params, "note"),
    model: str(params, "model"),
    resolution: str(params, "resolution"),
  });
  return { data, next: [reread(videoPaths(video).storyboard)] };
};

/** An AI video item shows the settings that are saved on it, not those that come with the command. */
function previewItem({ asset, scene }: MediaPlace, board: Storyboard, script: Script) {
  const { id, kind, title } = asset;
  if (kind !== "generated-video") return { id, kind, title };
  const { model, resolution } = resolveVideoSettings(asset, board);
  const narrated = script.sections
    .filter((section) => scene?.sectionIds.includes(section.id))
    .reduce((sum, { durationSeconds }) => sum + (durationSeconds ?? 0), 0);
  const seconds = snapDuration(model, asset.video?.duration ?? narrated);
  return { id, kind, title, model: model.id, resolution: resolution.id, seconds };
}

export const transcribe: Method = async (context, params) => {
  const { ws } = context;
  const video = videoOf(ws, params);
  const path = str(params, "path", { required: true });
  if (!fs.existsSync(resolveInside(ws.root, path)))
    throw new AgentFailure("NOT_FOUND", `No file at ${path}.`);
  requireStage(ws, video, "script");

  const { script } = videoPaths(video);
  const preview = { transcribe: path, replaces: `${script} sections` };
  await requireConfirm(params, preview, commandLine(command("transcribe", video), params, ["path"]));
  context.progress({ message: `Transcribing ${basename(path)}` });
  const data = await runTool(context, "transcribe_recording", { video, path });
  return { data, next: [`Re-read ${script}. Its sections are now locked to the recording.`] };
};

function requireKnown(ids: string[], known: readonly { id: string }[], what: string): void {
  const unknown = ids.filter((id) => !known.some((one) => one.id === id));
  if (unknown.length > 0) throw new AgentFailure("NOT_FOUND", `No ${what} ${unknown.join(", ")}.`);
}

const command = (words: string, video: string): string => `ostrel ${words} --video ${quoteShell(video)}`;
const reread = (file: string): string => `Re-read ${file} before editing it.`;
const nothingToDo = (what: string): BridgeResult => ({
  data: { generated: [], message: `Nothing to generate: ${what}.` },
});
