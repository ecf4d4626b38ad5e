import { fieldsOf, parseObject } from "../../../shared/base/objects.ts";
import {
  accountKey,
  serviceEndpoint,
  serviceFetch,
  UNEXPECTED_RESPONSE,
  unreachable,
} from "../../service/index.ts";

export interface SpeechRequest {
  /** Entries without a value are not sent. */
  query?: Record<string, string | number | boolean | undefined>;
  json?: object;
  form?: FormData;
  signal?: AbortSignal;
}

export const MP3 = { output_format: "mp3_44100_128" };

/** Sends one request through the service's speech proxy and returns the answer's bytes. Requests cost money, so none is repeated. */
export async function speechBytes(
  path: string,
  { query = {}, json, form, signal }: SpeechRequest,
): Promise<Buffer> {
  const url = new URL(serviceEndpoint(`/api/v1/elevenlabs${path}`));
  for (const [name, value] of Object.entries(query)) {
    if (value !== undefined && value !== null && value !== "") url.searchParams.set(name, String(value));
  }
  const response = await serviceFetch(url, {
    method: json || form ? "POST" : "GET",
    headers: { "xi-api-key": accountKey(), ...(json && { "content-type": "application/json" }) },
    body: json ? JSON.stringify(json) : form,
    // While it may follow a redirect, `fetch` keeps every byte that it sends.
    redirect: "error",
    signal,
  });
  const bytes = await response.arrayBuffer().then(Buffer.from<ArrayBuffer>, (error) => {
    throw unreachable(error, signal);
  });
  if (!response.ok) throw new ElevenLabsError(response.status, bytes.toString());
  return bytes;
}

/** Like `speechBytes`, for a JSON answer. Any of its fields may be null or missing. */
export async function speechJson<Answer>(path: string, request: SpeechRequest): Promise<Sparse<Answer>> {
  const answer = parseObject((await speechBytes(path, request)).toString());
  if (!answer) throw new Error(UNEXPECTED_RESPONSE);
  return answer as Sparse<Answer>;
}

export type Sparse<Fields> = { [Name in keyof Fields]?: Fields[Name] | null };

/** Returns the audio, unless there is none: an empty file must not replace a good one. */
export function requireAudio(bytes: Buffer): Buffer {
  if (bytes.length === 0) throw new Error("The speech service returned no audio. Try again.");
  return bytes;
}

/** An error answer of the speech service or its proxy. Its message is the sentence for the user. */
export class ElevenLabsError extends Error {
  readonly body: string;

  constructor(status: number, body: string) {
    super(
      explain(fieldsOf(parseObject(body))) ?? `The speech service returned an error (${status}). Try again.`,
    );
    this.body = body;
  }
}

const PERMISSION_ACTIONS = new Map([
  ["voices_read", "read voices"],
  ["voices_write", "add voices"],
  ["text_to_speech", "generate speech"],
  ["music_generation", "generate music"],
  ["sound_generation", "generate sound effects"],
  ["speech_to_text", "transcribe audio"],
]);

/** The proxy answers `{error}`, the service behind it `{detail}`. */
function explain({ error, detail }: Record<string, unknown>): string | undefined {
  const fromProxy = messageOf(error);
  if (fromProxy) return fromProxy;
  const message = messageOf(detail);
  const permission = /missing the permission (\w+)/i.exec(message ?? "")?.[1];
  if (!permission && fieldsOf(detail).status !== "missing_permissions") return message;
  const action = PERMISSION_ACTIONS.get(permission ?? "") ?? "do that";
  return `Ostrel can't ${action} right now. Try again later, or contact support if it keeps happening.`;
}

function messageOf(value: unknown): string | undefined {
  const { message } = fieldsOf(value);
  return typeof message === "string" && message ? message : undefined;
}
