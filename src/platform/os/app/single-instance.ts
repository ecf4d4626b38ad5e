import { createHash } from "node:crypto";
import { mkdirSync, rmSync } from "node:fs";
import { connect, createServer, type Server, type Socket } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { setTimeout as wait } from "node:timers/promises";

/** What a further start of the app brings along. */
export interface Start {
  args: string[];
  cwd: string;
}

/** How long a further start waits for the running instance to take it over, or to end. */
const HANDOVER_MS = 20_000;
/** Arguments are short; more than this isn't a start of the app. */
const LONGEST_START = 1024 * 1024;

/**
 * At most one instance runs on a user-data folder. What decides is a lock that the system itself releases when
 * its holder ends, however it ends: an exclusive transaction on an empty database. The socket beside it only
 * carries further starts over to the holder.
 */
export class SingleInstance implements AsyncDisposable {
  readonly #folder: string;
  readonly #address: string;
  readonly #take: (start: Start) => Promise<void>;
  #lock: DatabaseSync | undefined;
  #server: Server | undefined;
  readonly #sockets = new Set<Socket>();

  /** `take` settles when the start has reached the app; only then does the further instance end. */
  constructor(folder: string, take: (start: Start) => Promise<void>) {
    this.#folder = folder;
    this.#address = socketAddress(folder);
    this.#take = take;
  }

  /** True for the holder; false once the running instance has taken this start over. */
  async claim(start: Start): Promise<boolean> {
    mkdirSync(this.#folder, { recursive: true, mode: 0o700 });
    for (const since = performance.now(); performance.now() - since < HANDOVER_MS; await wait(50)) {
      if (this.#tryLock()) {
        await this.#listen();
        return true;
      }
      // The holder may not listen yet, or no longer: then the lock is asked again.
      if (await handOver(this.#address, start)) return false;
    }
    throw new Error("Ostrel is already running but doesn't answer. End it and start Ostrel again.");
  }

  /** Takes no more starts over: they wait for this instance to end, and the first of them becomes the next. */
  async stopListening(): Promise<void> {
    const server = this.#server;
    this.#server = undefined;
    if (!server) return;
    const closed = new Promise((resolve) => server.close(resolve));
    // The start that made the app quit has reached it, so it still gets its answer.
    await new Promise((resolve) => setImmediate(resolve));
    for (const socket of this.#sockets) if (!socket.writableEnded) socket.destroy();
    await closed;
  }

  async [Symbol.asyncDispose](): Promise<void> {
    await this.stopListening();
    this.#lock?.close();
    this.#lock = undefined;
  }

  #tryLock(): boolean {
    const database = new DatabaseSync(join(this.#folder, "instance.lock"), { timeout: 0 });
    try {
      // With its journal in memory it needs no room on a full disk.
      database.exec("PRAGMA journal_mode = MEMORY; BEGIN EXCLUSIVE");
    } catch (error) {
      database.close();
      if ((error as { errcode?: number }).errcode === 5 /* busy */) return false;
      throw error;
    }
    this.#lock = database;
    return true;
  }

  async #listen(): Promise<void> {
    // Only the holder of the lock gets here, so a socket that is there was left by a crash.
    if (process.platform !== "win32") rmSync(this.#address, { force: true });
    const server = createServer((socket) => {
      this.#sockets.add(socket);
      socket.once("close", () => this.#sockets.delete(socket));
      socket.on("error", () => socket.destroy());
      void this.#receive(socket);
    });
    await new Promise<void>((resolve, reject) => {
      server.once("error", reject);
      server.listen(this.#address, resolve);
    });
    server.unref();
    this.#server = server;
  }

  async #receive(socket: Socket): Promise<void> {
    const start = parseStart(await readLine(socket));
    if (!start) return void socket.destroy();
    await this.#take(start);
    socket.end("taken\n");
  }
}

/** Returns whether the instance behind the address has taken the start over. */
async function handOver(address: string, start: Start): Promise<boolean> {
  const socket = connect(address);
  socket.on("error", () => socket.destroy());
  socket.setTimeout(HANDOVER_MS, () => socket.destroy());
  socket.write(`${JSON.stringify(start)}\n`);
  const answer = await readLine(socket);
  socket.destroy();
  return answer === "taken";
}

/** The first line that comes, or "" when the other side hangs up before its end. */
function readLine(socket: Socket): Promise<string> {
  return new Promise((resolve) => {
    let text = "";
    socket.setEncoding("utf8");
    socket.on("data", (part: string) => {
      text += part;
      const end = text.indexOf("\n");
      if (end >= 0) resolve(text.slice(0, end));
      else if (text.length > LONGEST_START) socket.destroy();
    });
    socket.once("close", () => resolve(""));
  });
}

function parseStart(line: string): Start | undefined {
  try {
    const { args, cwd } = JSON.parse(line);
    const valid =
      Array.isArray(args) && args.every((arg) => typeof arg === "string") && typeof cwd === "string";
    return valid ? { args, cwd } : undefined;
  } catch {
    return undefined;
  }
}

function socketAddress(folder: string): string {
  const name = createHash("sha256").update(folder).digest("hex").slice(0, 24);
  if (process.platform === "win32") return `\\\\.\\pipe\\start-${name}`;
  const beside = join(folder, "instance.sock");
  // Systems cut a socket's path after about a hundred bytes.
  return Buffer.byteLength(beside) <= 100 ? beside : join(tmpdir(), `start-${name}.sock`);
}
