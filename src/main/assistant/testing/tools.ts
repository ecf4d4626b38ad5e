import { setTimeout as nextStep } from "node:timers/promises";
import type { Workspace } from "../../workspace/index.ts";
import { createTools, type Tools } from "../tools/index.ts";
import type { Tool } from "../tools/tool.ts";

/** A tool set to call as the model client does. Inputs name the video "demo" unless they name another. */
export function toolsOf(workspace: Workspace) {
  const changed: string[] = [];
  const readFiles = new Map<string, string>();
  const tools = createTools({
    workspace,
    conversationId: "chat",
    readFiles,
    onChanged: (paths) => changed.push(...paths),
  });

  /** Within the present step. */
  async function start(name: keyof Tools, input: object = {}): Promise<any> {
    const tool: Tool = tools[name];
    return tool.execute!(tool.inputSchema.parse({ video: "demo", ...input }), { toolCallId: "call" });
  }

  return {
    tools,
    changed,
    readFiles,
    start,
    /** In a step of its own: timers fire in order, so the gate's has closed the step before. */
    call: (name: keyof Tools, input?: object) => nextStep(0).then(() => start(name, input)),
  };
}
