/*
 * Bridges Node's HTTP server and the web's Request and Response. Each incoming message is read
 * whole, turned into a Request and handed to the callback, whose Response is then streamed back.
 * Whatever fails on the way ends in a dropped connection, not in an error page.
 */
import { once } from "node:events";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { buffer } from "node:stream/consumers";
import { pipeline } from "node:stream/promises";

/** "cut" drops the connection in place of an answer. */
export type Answer = Response | "cut";

export interface Server extends AsyncDisposable {
  /** Without a slash at the end. */
  url: string;
}

/** Serves this computer only, and speaks in web requests and responses. */
export async function serve(port: number, answer: (request: Request) => Promise<Answer>): Promise<Server> {
  const server = createServer((incoming, outgoing) => {
    respond(incoming, outgoing, answer).catch((error) => {
      if (!outgoing.destroyed) console.error("[local-service]", error);
      outgoing.destroy();
    });
  });
  server.listen(port, "127.0.0.1");
  // Rejects when listening fails, so a port in use reaches the caller as an error with its code.
  await once(server, "listening");
  return {
    url: `http://localhost:${(server.address() as AddressInfo).port}`,
    async [Symbol.asyncDispose]() {
      server.close();
      // close() by itself waits for open connections; ending them lets the "close" event come.
      server.closeAllConnections();
      await once(server, "close");
    },
  };
}

async function respond(
  incoming: IncomingMessage,
  outgoing: ServerResponse,
  answer: (request: Request) => Promise<Answer>,
): Promise<void> {
  const asker = new AbortController();
  // When the asker hangs up, the request's signal aborts, and work that listens to it can stop.
  outgoing.once("close", () => asker.abort());
  // An empty body is left out below, because Request throws for a GET that has one.
  const body = await buffer(incoming);
  const request = new Request(`http://${incoming.headers.host}${incoming.url}`, {
    method: incoming.method,
    headers: Object.entries(incoming.headersDistinct).flatMap(([name, values = []]) =>
      values.map((value): [string, string] => [name, value]),
    ),
    body: body.length > 0 ? body : undefined,
    signal: asker.signal,
  });
  const response = await answer(request);
  if (response === "cut") return void outgoing.destroy();
  // Flattened to name, value, name, value, which keeps repeated headers apart.
  outgoing.writeHead(response.status, [...response.headers].flat());
  // Sends the status before the first piece of a slow body is there.
  outgoing.flushHeaders();
  if (response.body) await pipeline(response.body, outgoing);
  else outgoing.end();
}
