import { randomBytes } from "node:crypto";
import { once } from "node:events";
import fs from "node:fs";
import { createServer, type Server, type Socket } from "node:net";
import os from "node:os";
import path from "node:path";
import { writePrivateJson, type Installation } from "./installation.ts";
import type { BridgeHost } from "./methods/method.ts";
import { AGENT_PROTOCOL_VERSION, serve } from "./protocol.ts";

const BRIDGE_FILE = "agent-bridge.json";
/** Systems cut a socket's path after about this many bytes. */
const SOCKET_PATH_BYTES = 100;

/** The discovery file: all that a client needs to reach this run of the app. */
export interface BridgeInfo {
  socket: string;
  token: string;
  protocol: number;
  pid: number;
  appVersion: string;
}

export const bridgeFile = (userData: string): string => path.join(userData, BRIDGE_FILE);

export function socketPath({ platform, userData, temp }: Installation, token: string): string {
  if (platform === "win32") return `\\\\.\\pipe\\ostrel-${os.userInfo().username}-${token.slice(0, 12)}`;
  const own = path.join(userData, "agent.sock");
  if (Buffer.byteLength(own) < SOCKET_PATH_BYTES) return own;
  return path.join(temp, `ostrel-${process.getuid?.() ?? "user"}.sock`);
}

/** The local endpoint of outside agents, and the discovery file that exists only while it accepts connections. */
export class AgentBridge {
  readonly #host: BridgeHost;
  readonly #file: string;
  readonly #connections = new Set<Socket>();
  #server: Server | undefined;

  constructor(host: BridgeHost) {
    this.#host = host;
    this.#file = bridgeFile(host.installation.userData);
  }

  /** Rejects when it can't listen, and isn't tried again then. */
  async start(): Promise<void> {
    if (this.#server) return;
    const { installation } = this.#host;
    const token = randomBytes(24).toString("hex");
    const socket = socketPath(installation, token);
    const isFile = installation.platform !== "win32";
    this.#server = createServer((connection) => {
      this.#connections.add(connection);
      connection.once("close", () => this.#connections.delete(connection));
      serve(connection, token, this.#host);
    });

    // Only one instance runs on a user-data folder, so what is here was left by a crash.
    fs.mkdirSync(installation.userData, { recursive: true });
    fs.rmSync(this.#file, { force: true });
    if (isFile) fs.rmSync(socket, { force: true });
    await once(this.#server.listen(socket), "listening");
    if (!this.#server) return; // Stopped meanwhile.
    this.#server.on("error", (error) => console.error("[agent-bridge]", error));
    if (isFile) fs.chmodSync(socket, 0o600);
    writePrivateJson(this.#file, {
      socket,
      token,
      protocol: AGENT_PROTOCOL_VERSION,
      pid: process.pid,
      appVersion: installation.version,
    } satisfies BridgeInfo);
  }

  /** Waits for no client and no request. */
  stop(): void {
    if (!this.#server) return;
    this.#server.close(); // Also removes the socket's file.
    this.#server = undefined;
    for (const connection of this.#connections) connection.destroy();
    if (this.#ownsFile()) fs.rmSync(this.#file);
  }

  #ownsFile(): boolean {
    try {
      return JSON.parse(fs.readFileSync(this.#file, "utf8")).pid === process.pid;
    } catch {
      return false;
    }
  }
}
