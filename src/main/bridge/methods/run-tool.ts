import { prettifyError } from "zod";
import { fieldsOf } from "../../../shared/base/objects.ts";
import { createTools, type Tool, type Tools } from "../../assistant/index.ts";
import { send } from "../../shell/events.ts";
import { resolveInside, type Workspace } from "../../workspace/index.ts";
import { AgentFailure, failureFrom } from "../failure.ts";
import type { BridgeContext } from "./method.ts";

/** What a tool returns unless it refuses. */
type Answer<Name extends keyof Tools> = Exclude<
  Awaited<ReturnType<NonNullable<Tools[Name]["execute"]>>>,
  { error: string }
>;

/** Runs one of the assistant's tools to its end; a refusal is thrown. What it changes waits for the user's review. */
export async function runTool<Name extends keyof Tools>(
  context: BridgeContext,
  name: Name,
  input: object,
): Promise<Answer<Name>> {
  const tool: Tool = (await toolsFor(context))[name];
  const parsed = tool.inputSchema.safeParse(input);
  if (!parsed.success) {
    throw new AgentFailure("USAGE", `Invalid options for ${name}: ${prettifyError(parsed.error)}`);
  }
  try {
    const result = fieldsOf(
      await tool.execute!(parsed.data, { toolCallId: `agent-${Date.now().toString(36)}` }),
    );
    if (typeof result.error === "string") throw new Error(result.error);
    return result as Answer<Name>;
  } catch (error) {
    requireOpen(context.ws);
    throw failureFrom(error);
  }
}

const toolsFor = (context: BridgeContext): Promise<Tools> =>
  createTools({
    workspace: context.ws,
    conversationId: `agent:${context.session}`,
    readFiles: new Map(),
    onChanged: (paths) => announce(context, paths),
  });

export const announce = ({ win }: BridgeContext, paths: string[]): void =>
  send(win, "workspace:changed", { paths, source: "agent" });

/** The user may close a workspace while a request works in it. */
export function requireOpen(ws: Workspace): void {
  if (ws.closed)
    throw new AgentFailure("FAILED", "The workspace was closed in Ostrel.", "Run the command again.");
}

/** Adds `absolutePath` to a result that has a `path`. */
export const located = <Result extends { path?: string }>(ws: Workspace, result: Result) => ({
  ...result,
  ...(result.path !== undefined && {
    absolutePath: resolveInside(ws.root, result.path, { allowMeta: true }),
  }),
});
