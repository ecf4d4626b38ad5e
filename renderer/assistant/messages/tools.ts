/** How a tool call is put into words, and where its line leads. Its arguments may be partial, or of any shape. */
import { fieldsOf } from "../../../src/shared/base/objects.ts";
import { plural } from "../../../src/shared/base/plural.ts";
import { stageForPath, stageLabel } from "../../../src/shared/workspace/workflow.ts";
import type { EditorTab } from "../../shell/workspace/index.ts";
import { recordsOf, textOf, type Part } from "../conversation/messages.ts";

interface Wording {
  running: string;
  done: string;
  /** Of a call that the user may decline. */
  denied?: string;
}

const TOOL_META: Readonly<Record<string, Wording>> = {
  list_files: { running: "Listing", done: "Listed" },
  read_file: { running: "Reading", done: "Read" },
  search_files: { running: "Searching", done: "Searched" },
  find_references: { running: "Checking usage of", done: "Checked usage of" },
  write_file: { running: "Writing", done: "Wrote" },
  edit_file: { running: "Editing", done: "Edited" },
  move_file: { running: "Moving", done: "Moved" },
  delete_file: { running: "Deleting", done: "Deleted", denied: "Kept" },
  rename_track: { running: "Renaming track in", done: "Renamed track in" },
  edit_track: { running: "Editing track in", done: "Edited track in" },
  delete_track: { running: "Deleting track from", done: "Deleted track from", denied: "Kept track in" },
  validate_video: { running: "Validating", done: "Validated" },
  render_still: { running: "Rendering a still of", done: "Rendered a still of" },
  get_preview_diagnostics: { running: "Checking the preview of", done: "Checked the preview of" },
  get_workflow: { running: "Checking progress of", done: "Checked progress of" },
  read_brief: { running: "Reading brief for", done: "Read brief for" },
  update_brief: { running: "Updating brief for", done: "Updated brief for" },
  view_image: { running: "Looking at", done: "Looked at" },
  generate_concept_image: { running: "Generating a concept for", done: "Generated a concept for" },
  attach_concept_image: { running: "Attaching", done: "Attached" },
  request_approval: { running: "Requesting approval", done: "Requested approval" },
  create_plan: { running: "Planning", done: "Planned" },
  read_plan: { running: "Checking the plan", done: "Checked the plan" },
  read_procedure: { running: "Reading the procedure", done: "Read the procedure" },
  transcribe_recording: { running: "Transcribing", done: "Transcribed" },
  generate_narration: { running: "Generating narration for", done: "Generated narration for" },
  generate_media: { running: "Generating media for", done: "Generated media for" },
  generate_storyboard_frames: { running: "Generating frames for", done: "Generated frames for" },
  probe_media: { running: "Inspecting", done: "Inspected" },
  analyze_media: { running: "Analysing", done: "Analysed" },
  edit_media: { running: "Editing media", done: "Edited media" },
  run_ffmpeg: { running: "Running FFmpeg", done: "Ran FFmpeg" },
  update_plan: { running: "Updating the plan", done: "Updated the plan" },
};

export const toolName = ({ type }: Part) => type.slice("tool-".length);

/** A tool that isn't known here goes by its own name. */
export const toolWording = (name: string): Wording =>
  Object.hasOwn(TOOL_META, name) ? TOOL_META[name]! : { running: name, done: name };

const isText = (value: unknown) => typeof value === "string";

/** What a call works on, by the first of its arguments that tells. */
export function toolTarget(name: string, input: unknown): string {
  const { title, steps, id, from, to, pattern, stage, video, path } = fieldsOf(input);
  if (name === "generate_concept_image" && isText(title)) return title;
  if (name === "create_plan" && isText(title)) {
    return Array.isArray(steps) ? `“${title}” in ${plural(steps.length, "step")}` : `“${title}”`;
  }
  if (name === "update_plan") return planChangeSummary(input);
  if (name === "read_procedure" && isText(id)) return id;
  if (isText(from) && isText(to)) return `${from} → ${to}`;
  if (isText(pattern)) return `“${pattern}”`;
  if (isText(stage)) return stageLabel(stage).toLowerCase();
  if (isText(video)) return video;
  return isText(path) ? path || "workspace" : "";
}

const STEP_WORDS = new Map([
  ["completed", "done"],
  ["in_progress", "started"],
  ["pending", "reset"],
]);

function planChangeSummary(input: unknown): string {
  const { steps, add_steps: added, status } = fieldsOf(input);
  return [
    ...recordsOf(steps).map(
      ({ id, status }) =>
        textOf(id) && isText(status) && status && `${id} ${STEP_WORDS.get(status) ?? status}`,
    ),
    Array.isArray(added) && added.length > 0 && `${added.length} added`,
    isText(status) && `plan ${status}`,
  ]
    .filter(Boolean)
    .join(", ");
}

export type ToolLink =
  | { kind: "tab"; tab: EditorTab; video?: string }
  | { kind: "component"; path: string }
  | { kind: "plan" }
  | { kind: "preview"; path: string; title: string };

const TAB_OF_TOOL = new Map<string, EditorTab>([
  ["update_brief", "brief"],
  ["attach_concept_image", "brief"],
  ["rename_track", "video"],
  ["edit_track", "video"],
  ["generate_storyboard_frames", "storyboard"],
  ["generate_media", "media"],
]);

/** Where the user can look at what a finished call has made. */
export function toolLink(name: string, input: unknown, output: unknown): ToolLink | null {
  const { path, to, video } = fieldsOf(input);
  const tab = TAB_OF_TOOL.get(name);
  if (tab) return { kind: "tab", tab, video: textOf(video) || undefined };
  if (name === "write_file" || name === "edit_file") return linkForPath(textOf(path));
  if (name === "move_file") return linkForPath(textOf(to));
  if (name === "create_plan" || name === "update_plan") return { kind: "plan" };
  const still = fieldsOf(output);
  if (name !== "render_still" || !isText(still.path)) return null;
  return {
    kind: "preview",
    path: still.path,
    title: typeof still.frame === "number" ? `Frame ${still.frame}` : "Frame",
  };
}

/** Where the user can look at a workspace file, as the assistant may write its path. */
export function linkForPath(written: string): ToolLink | null {
  const path = written.replace(/^\.?\//, "");
  const owner = stageForPath(path);
  if (owner?.slug) return { kind: "tab", tab: owner.stage, video: owner.slug };
  if (/^components\/.*\.[jt]sx$/.test(path)) return { kind: "component", path };
  return path.startsWith("assets/") ? { kind: "tab", tab: "assets" } : null;
}

export function linkTitle(link: ToolLink): string {
  if (link.kind === "tab") return `Open the ${link.tab} tab`;
  if (link.kind === "component") return `Open ${link.path.split("/").at(-1)} in Components`;
  return link.kind === "plan" ? "Show the plan" : "Open the still";
}
