/** The wire protocol: one JSON request a line; for each, any number of progress lines and exactly one final line. */
import { timingSafeEqual } from "node:crypto";
import type { Socket } from "node:net";
import path from "node:path";
import { errorText } from "../../shared/base/errors.ts";
import { fieldsOf } from "../../shared/base/objects.ts";
import { Workspace } from "../workspace/index.ts";
import { AgentFailure } from "./failure.ts";
import type { BridgeHost, BridgeProgress, BridgeResult } from "./methods/method.ts";
import { asText } from "./methods/params.ts";

export const AGENT_PROTOCOL_VERSION = 1;
/** The most UTF-16 units that may wait unsplit on one connection. */
export const MAX_LINE = 1024 * 1024;

export type Reply = { id: string } & (
  { progress: BridgeProgress } | { result: BridgeResult } | { error: AgentFailure }
);

/** Reads one connection. Each line starts at once, and runs to its end even when the client has gone. */
export function serve(connection: Socket, token: string, host: BridgeHost): void {
  const send = (reply: Reply) => {
    if (connection.writable) connection.write(`${JSON.stringify(reply)}\n`);
  };
  let pending = "";
  connection.on("error", () => connection.destroy());
  connection.setEncoding("utf8").on("data", (text: string) => {
    pending += text;
    if (pending.length > MAX_LINE) return void connection.destroy();
    if (!text.includes("\n")) return;
    const lines = pending.split("\n");
    pending = lines.pop()!;
    for (const line of lines) if (line.trim()) void handleLine(line, token, send, host);
  });
}

/** Answers one request. Never rejects. */
async function handleLine(
  line: string,
  token: string,
  send: (reply: Reply) => void,
  host: BridgeHost,
): Promise<void> {
  const request = parseRequest(line);
  if (!request) return send({ id: "", error: new AgentFailure("USAGE", "Malformed request.") });
  const id = typeof request.id === "string" ? request.id : "";
  try {
    checkClient(request, token);
    send({ id, result: await dispatch(request, host, (progress) => send({ id, progress })) });
  } catch (error) {
    send({ id, error: error instanceof AgentFailure ? error : new AgentFailure("FAILED", errorText(error)) });
  }
}

type BridgeRequest = Partial<
  Record<"id" | "token" | "protocol" | "method" | "workspace" | "params", unknown>
>;

function parseRequest(line: string): BridgeRequest | null {
  try {
    const value: unknown = JSON.parse(line);
    return value === null ? null : fieldsOf(value);
  } catch {
    return null;
  }
}

function checkClient(request: BridgeRequest, token: string): void {
  if (typeof request.token !== "string" || !sameToken(request.token, token)) {
    throw new AgentFailure(
      "AUTH",
      "Not allowed.",
      "Run the ostrel command from this computer's user account.",
    );
  }
  if (request.protocol !== AGENT_PROTOCOL_VERSION) {
    throw new AgentFailure(
      "PROTOCOL_MISMATCH",
      "The ostrel command and Ostrel are different versions.",
      "Restart Ostrel so it refreshes the command.",
    );
  }
}

function sameToken(a: string, b: string): boolean {
  const [one, other] = [Buffer.from(a), Buffer.from(b)];
  return one.length === other.length && timingSafeEqual(one, other);
}

let methods: Promise<typeof import("./methods/index.ts")> | undefined;

async function dispatch(
  request: BridgeRequest,
  host: BridgeHost,
  progress: (progress: BridgeProgress) => void,
): Promise<BridgeResult> {
  const { HANDLERS } = await (methods ??= import("./methods/index.ts"));
  const handler = HANDLERS.get(request.method as string);
  if (!handler) throw new AgentFailure("USAGE", `Unknown command: ${asText(request.method)}.`);

  const root = typeof request.workspace === "string" && request.workspace && path.resolve(request.workspace);
  if (!root || !Workspace.isWorkspace(root)) {
    throw new AgentFailure(
      "NOT_FOUND",
      "Not a Ostrel workspace.",
      "Run ostrel inside a workspace folder (one with .ostrel/), or pass --workspace <path>.",
    );
  }
  const { ws, win } = await host.workspaceForAgent(root);
  const params = fieldsOf(request.params);
  const isNamed = typeof params.session === "string" && /^[\w-]{1,64}$/.test(params.session);
  return handler({ host, ws, win, session: isNamed ? (params.session as string) : "cli", progress }, params);
}
