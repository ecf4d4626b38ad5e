import { once } from "node:events";
import fs from "node:fs";
import { connect } from "node:net";
import { createInterface } from "node:readline";
import { setTimeout as wait } from "node:timers/promises";
import type { BridgeProgress, Params } from "../methods/method.ts";
import { bridgeFile, type BridgeInfo } from "../server.ts";

/** A request's final line, with the progress lines before it. */
export interface Answer {
  id: string;
  progress: BridgeProgress[];
  result?: { data: any; warnings?: string[]; next?: string[] };
  error?: { code: string; message: string; hint?: string; details?: any };
}

export type BridgeClient = Awaited<ReturnType<typeof connectToBridge>>;

/** Speaks the bridge's protocol as a command-line client would, about one workspace. */
export async function connectToBridge(userData: string, workspace: string) {
  const file = bridgeFile(userData);
  while (!fs.existsSync(file)) await wait(5);
  const info: BridgeInfo = JSON.parse(fs.readFileSync(file, "utf8"));
  const socket = connect(info.socket);
  await once(socket, "connect");
  const closed = new Promise((resolve) => socket.once("close", resolve));
  const waiting = new Map<string, { progress: BridgeProgress[]; resolve(answer: Answer): void }>();
  /** The lines that belong to no waiting `ask`. */
  const others: Answer[] = [];
  createInterface(socket)
    .on("error", () => socket.destroy())
    .on("line", (text) => {
      const reply = JSON.parse(text);
      const request = waiting.get(reply.id);
      if (!request) return void others.push(reply);
      if (reply.progress) return void request.progress.push(reply.progress);
      waiting.delete(reply.id);
      request.resolve({ ...reply, progress: request.progress });
    });

  const line = (fields: object) =>
    `${JSON.stringify({ token: info.token, protocol: 1, workspace, ...fields })}\n`;
  let count = 0;

  /** `fields` replace those of a well-formed request. */
  function ask(method: string, params: Params = {}, fields: object = {}): Promise<Answer> {
    const id = `request-${count++}`;
    socket.write(line({ id, method, params, ...fields }));
    return new Promise((resolve) => waiting.set(id, { progress: [], resolve }));
  }

  /** Returns the `data` of a request that has to succeed. */
  async function run(method: string, params?: Params): Promise<any> {
    const { result, error } = await ask(method, params);
    if (!result) throw new Error(`${method}: ${JSON.stringify(error)}`);
    return result.data;
  }

  return { info, socket, closed, others, line, ask, run, [Symbol.dispose]: () => void socket.destroy() };
}
