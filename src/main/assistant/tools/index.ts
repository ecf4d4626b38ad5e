import { checkTools } from "./checks.ts";
import { briefTools } from "./files/brief.ts";
import { readingTools, viewImage } from "./files/reading.ts";
import { trackTools } from "./files/tracks.ts";
import { writingTools } from "./files/writing.ts";
import { conceptTools } from "./media/concepts.ts";
import { createMediaTools } from "./media/editing.ts";
import { generationTools } from "./media/generation.ts";
import { getWorkflow, steeringTools } from "./steering.ts";
import type { ToolContext } from "./tool.ts";
import { Writes } from "./writes.ts";

export type Tools = ReturnType<typeof createTools>;

/** The assistant's only way into a workspace. A set lives for one turn or command; its order is part of the cached prompt. */
export function createTools(context: ToolContext) {
  const writes = new Writes(context);
  return {
    ...createMediaTools(context, writes),
    ...readingTools(context),
    ...writingTools(context, writes),
    ...trackTools(context, writes),
    get_workflow: getWorkflow(context),
    ...briefTools(context, writes),
    view_image: viewImage(context),
    ...conceptTools(context, writes),
    ...generationTools(context, writes),
    ...steeringTools(context),
    ...checkTools(context, writes),
  };
}
