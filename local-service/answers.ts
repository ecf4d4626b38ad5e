import type { Answer } from "./server.ts";

/** Stands in for the service's own answer to one request; nothing lets the service answer after all. */
export type ScriptedAnswer = (request: Request) => Answer | undefined | Promise<Answer | undefined>;

/** The service's form of an error, with any further fields. */
export const failure =
  (status: number, error?: { code?: string; message?: string; [field: string]: unknown }): ScriptedAnswer =>
  () =>
    Response.json({ error }, { status });

export const cut: ScriptedAnswer = () => "cut";

/** Leaves the connection open without an answer. */
export const silence: ScriptedAnswer = () => new Promise(() => {});

/** Begins an answer that never ends. */
export const unfinished: ScriptedAnswer = () =>
  new Response(new ReadableStream({ start: (body) => body.enqueue(new TextEncoder().encode('{"')) }), {
    headers: { "content-type": "application/json" },
  });
