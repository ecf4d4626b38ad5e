/** The forms in which the gateway is asked and answers. */

/** A part of a message: text, a file (`data` is a data URL), reasoning, a tool call or its result. */
export interface MessagePart {
  type: string;
  text?: string;
  [field: string]: any;
}

export interface LanguageRequest {
  /** From the headers. */
  model: string;
  streaming: boolean;
  /** The content of a system message is a text. */
  prompt: { role: "system" | "user" | "assistant" | "tool"; content: string | MessagePart[] }[];
  tools?: { name: string; description?: string; inputSchema: any }[];
  responseFormat?: { type: string; schema?: any };
  providerOptions?: Record<string, any>;
}

export async function readLanguageRequest(request: Request): Promise<LanguageRequest> {
  return {
    ...(await request.json()),
    model: request.headers.get("ai-language-model-id"),
    streaming: request.headers.get("ai-language-model-streaming") === "true",
  };
}

/** The text of the last message of a role. */
export function lastText({ prompt }: LanguageRequest, role: "system" | "user"): string {
  const content = prompt.findLast((message) => message.role === role)?.content ?? "";
  return typeof content === "string" ? content : content.map((part) => part.text ?? "").join("");
}

export type InputFile = { type: "file"; mediaType: string; data: string } | { type: "url"; url: string };

export const USAGE = {
  inputTokens: { total: 0, noCache: 0, cacheRead: 0, cacheWrite: 0 },
  outputTokens: { total: 0, text: 0, reasoning: 0 },
};

/** A language model's whole answer. */
export const wholeAnswer = (...content: MessagePart[]): Response =>
  Response.json({ content, finishReason: { unified: "stop", raw: "stop" }, usage: USAGE, warnings: [] });

/** Server-sent events, all at once. */
export const eventStream = (...events: object[]): Response =>
  new Response(events.map((event) => `data: ${JSON.stringify(event)}\n\n`).join(""), {
    headers: { "content-type": "text/event-stream" },
  });

/** With a `type` in it, the client would show advice of its own in place of the message. */
export const badRequest = (message: string): Response =>
  Response.json({ error: { code: "invalid_request", message } }, { status: 400 });
