/**
 * How pages and the process talk: one server on a loopback port answers for the app's pages, for its own URL
 * schemes and for the bridge of every window. Browsers reach it through `resolverRules`, so that no address carries
 * the port and every origin stays the same at every start.
 *
 * Any program on the computer can reach such a port. So the names of the hosts carry a key that only the profile
 * knows, other names are refused, and each window's page has a key of its own to the bridge.
 */
import { randomBytes, randomUUID } from "node:crypto";
import { once } from "node:events";
import { link, mkdir, readFile, rename, rm, writeFile } from "node:fs/promises";
import { type IncomingMessage, type ServerResponse, createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { buffer } from "node:stream/consumers";
import type { Duplex } from "node:stream";
import { build } from "esbuild";
import { WebSocketServer } from "ws";
import { hostName, loadable, ownAddress } from "../../shared/addresses.ts";
import type { Schemes } from "../contract.ts";
import { answer } from "./answer.ts";
import { appPages } from "./app-pages.ts";
import { Link, type PageLink, type PageLinkOptions } from "./page-link.ts";

export type { PageLink, PageLinkOptions };

export interface Transport extends AsyncDisposable {
  readonly port: number;
  /** The value of the browser's --host-resolver-rules. */
  readonly resolverRules: string;
  readonly pageOrigin: string;
  readonly schemes: Schemes;
  /** The address under which a browser loads one of the app's own addresses, on the given host's page. */
  loadable(address: string, host?: string): string;
  link(options: PageLinkOptions): PageLink;
}

export interface TransportOptions {
  /** Keeps the key of the hosts' names. */
  profileDir: string;
  /** The folder with the built app pages. */
  pages: string;
}

const BRIDGE = "/~bridge";
const LARGEST_MESSAGE = 2 ** 30;

export async function startTransport({ profileDir, pages }: TransportOptions): Promise<Transport> {
  const [key, pageBridge] = await Promise.all([hostKey(profileDir), buildPageBridge()]);
  const app = hostName("app", key);
  const media = [hostName("media", key), hostName("thumbnails", key)];
  const pageOrigin = `http://${app}`;
  const isOurs = (host = "") => host === app || media.includes(host) || isStage(host, key);

  const handlers = new Map<string, Parameters<Schemes["handle"]>[1]>();
  const links = new Map<string, Link>();
  const serveAppPage = appPages(pages, { app, media });
  const sockets = new WebSocketServer({
    noServer: true,
    perMessageDeflate: false,
    maxPayload: LARGEST_MESSAGE,
  });

  /** The bridge's link and document that an address names; only its own page can know it. */
  function bridgeOf({ headers, url }: IncomingMessage) {
    if (headers.host !== app || headers.origin !== pageOrigin) return undefined;
    const [, linkKey, documentId, sign] = /^\/~bridge\/(\w+)\/([\w-]+)(?:\?(.*))?$/.exec(url!) ?? [];
    const link = links.get(linkKey ?? "");
    return link && documentId ? { link, documentId, sign } : undefined;
  }

  async function takeOver(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const bridge = bridgeOf(request);
    if (!bridge || request.method !== "POST") return refuse(response);
    const body = await buffer(request).catch(() => undefined);
    if (!body) return;
    bridge.link.handOver(bridge.documentId, body);
    response.writeHead(204, { "set-cookie": `${bridge.sign}; Path=/; Max-Age=5; SameSite=Strict` }).end();
  }

  async function serve(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const { host } = request.headers;
    const url = request.url!;
    if (!isOurs(host) || !url.startsWith("/")) return refuse(response);
    if (host === app)
      return url.startsWith(`${BRIDGE}/`) ? takeOver(request, response) : serveAppPage(request, response);
    const address = ownAddress(`http://${host}${url}`);
    const handler = handlers.get(address.slice(0, address.indexOf(":")));
    if (handler) return answer(request, response, address, handler);
    response.writeHead(404).end("Not found");
  }

  const server = createServer((request, response) => {
    serve(request, response).catch((error: unknown) => {
      console.error("[transport] a request failed", error);
      response.destroy();
    });
  });
  server.on("upgrade", (request: IncomingMessage, socket: Duplex, head: Buffer) => {
    socket.on("error", () => socket.destroy()); // whoever asked has hung up
    const bridge = bridgeOf(request);
    if (!bridge) return void socket.end("HTTP/1.1 403 Forbidden\r\nConnection: close\r\n\r\n");
    sockets.handleUpgrade(request, socket, head, (webSocket) =>
      bridge.link.connect(bridge.documentId, webSocket),
    );
  });
  // Uploads and answers take as long as they take, and a browser keeps its connections for later.
  server.requestTimeout = 0;
  server.keepAliveTimeout = 0;
  server.listen(0, "127.0.0.1");
  await once(server, "listening");
  const { port } = server.address() as AddressInfo;

  return {
    port,
    resolverRules: `MAP *.localhost 127.0.0.1:${port}`,
    pageOrigin,
    schemes: {
      handle(scheme, handler) {
        handlers.set(scheme, handler);
        return () => {
          if (handlers.get(scheme) === handler) handlers.delete(scheme);
        };
      },
    },
    loadable: (address, host = app) => loadable(address, { host }),
    link(options) {
      const link = new Link(options, pageBridge, BRIDGE, () => links.delete(link.key));
      links.set(link.key, link);
      return link;
    },
    async [Symbol.asyncDispose]() {
      for (const link of links.values()) link[Symbol.dispose]();
      const closed = once(server, "close");
      server.close();
      server.closeAllConnections();
      await closed;
    },
  };
}

const isStage = (host: string, key: string) => /^stage-\d+-/.test(host) && host.endsWith(`-${key}.localhost`);

function refuse(response: ServerResponse): void {
  response.writeHead(403, { connection: "close" }).end("Forbidden");
}

/** The same at every start, because pages' storage and permissions hang on their origin. */
async function hostKey(profileDir: string): Promise<string> {
  const file = join(profileDir, "host-key");
  const read = async () => /^[0-9a-f]{32}$/.exec(await readFile(file, "utf8").catch(() => ""))?.[0];
  const known = await read();
  if (known) return known;
  const own = `${file}-${randomUUID()}`;
  try {
    await mkdir(profileDir, { recursive: true, mode: 0o700 });
    await writeFile(own, randomBytes(16).toString("hex"), { mode: 0o600 });
    // Of several first starts in the same instant, one names the hosts for all.
    await link(own, file).catch(() => {});
    if (!(await read())) await rename(own, file); // it was damaged
    return (await read())!;
  } catch (error) {
    throw new Error(`Ostrel can't write its own files into ${profileDir}.`, { cause: error });
  } finally {
    await rm(own, { force: true });
  }
}

/** The page's end of the bridge as script text: `pageBridge.connectPage`. */
async function buildPageBridge(): Promise<string> {
  const { outputFiles } = await build({
    entryPoints: [join(import.meta.dirname, "page-bridge.ts")],
    bundle: true,
    write: false,
    format: "iife",
    globalName: "pageBridge",
    target: "esnext",
    minifyWhitespace: true,
  });
  return outputFiles[0]!.text;
}
