/** The backgrounds that storyboards hold for pieces of footage, by their paths. They follow what a tool does with the file. */
import { isVideoPath } from "../../../shared/background.ts";
import { fieldsOf } from "../../../shared/base/objects.ts";
import { videoPaths } from "../../../shared/workspace/videos.ts";
import type { Workspace } from "../../workspace/index.ts";
import { normalisePath } from "../paths.ts";
import { orNull } from "../texts.ts";
import type { ToolCall } from "./tool.ts";
import type { Writes } from "./writes.ts";

const readBoard = (workspace: Workspace, board: string) =>
  fieldsOf(orNull(() => JSON.parse(workspace.readText(board))));

/** The storyboards that hold a background for the footage. */
export const boardsWithBackground = (workspace: Workspace, footage: string): string[] =>
  workspace
    .listVideos()
    .map(({ slug }) => videoPaths(slug).storyboard)
    .filter((board) => Object.hasOwn(fieldsOf(readBoard(workspace, board).backgrounds), footage));

interface Pass {
  workspace: Workspace;
  writes: Writes;
  call: ToolCall;
}

/** Gives footage that a tool has made of other footage the same background. */
export function keepBackground(pass: Pass, input: string, output: string): void {
  if (!isVideoPath(output)) return;
  const from = normalisePath(pass.workspace.root, input);
  passBackgroundOn(pass, boardsWithBackground(pass.workspace, from), { from, to: output });
}

/** Gives the background of one file to another in these storyboards, and takes it from a file that has moved. */
export function passBackgroundOn(
  { workspace, writes, call }: Pass,
  boards: readonly string[],
  { from, to, moved = false }: { from: string; to: string; moved?: boolean },
): void {
  for (const path of boards) {
    const board = readBoard(workspace, path);
    const { [from]: effect, ...others } = fieldsOf(board.backgrounds);
    const backgrounds = { ...others, ...(!moved && { [from]: effect }), [to]: effect };
    writes.snapshot(path, "edit", call);
    workspace.writeText(path, JSON.stringify({ ...board, backgrounds }, null, 2));
  }
  if (boards.length > 0) writes.changed([...boards]);
}
