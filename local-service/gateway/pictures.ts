import { createHash } from "node:crypto";
import { lastText, wholeAnswer, type LanguageRequest } from "./wire.ts";

export interface Size {
  width: number;
  height: number;
}

/** Of a picture that is asked for by its aspect ratio. */
const LONG_SIDE = 1152;

/** Reads a size ("1520x848") or an aspect ratio ("16:9"). */
export function sizeOf(shape = "1:1"): Size {
  const [width = 1, height = 1] = shape.split(/[x:]/).map(Number);
  const scale = shape.includes(":") ? LONG_SIDE / Math.max(width, height) : 1;
  return { width: Math.round(width * scale), height: Math.round(height * scale) };
}

/** Returns a PNG that shows its prompt, in a colour that follows from it. */
export async function drawPicture(prompt: string, { width, height }: Size): Promise<Buffer> {
  const hue = createHash("sha1").update(prompt).digest().readUInt16BE() % 360;
  const margin = Math.min(width, height) * 0.07;
  const area = { width: width - 2 * margin, height: height - 3 * margin };
  // As large as lets all of the prompt fit, roughly.
  const fontSize = Math.min(margin, Math.sqrt((area.width * area.height) / (1.25 * prompt.length)));
  const leading = fontSize * 1.35;
  const lines = wrap(prompt.replace(/\s+/g, " "), Math.floor(area.width / (fontSize * 0.6))).slice(
    0,
    area.height / leading,
  );
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}" font-family="sans-serif" fill="white">
    <linearGradient id="ground" x2="1" y2="1">
      <stop stop-color="hsl(${hue},55%,38%)"/><stop offset="1" stop-color="hsl(${(hue + 50) % 360},60%,18%)"/>
    </linearGradient>
    <rect width="100%" height="100%" fill="url(#ground)"/>
    ${lines.map((line, row) => `<text x="${margin}" y="${margin + fontSize + row * leading}" font-size="${fontSize}">${escape(line)}</text>`).join("")}
    <text x="${margin}" y="${height - margin}" font-size="${margin * 0.4}" opacity="0.7">Stand-in from the local service</text>
  </svg>`;
  const { default: sharp } = await import("sharp");
  return sharp(Buffer.from(svg)).png().toBuffer();
}

const wrap = (text: string, columns: number): string[] =>
  text.match(
    new RegExp(`\\S.{0,${Math.max(1, columns - 1)}}(?=\\s|$)|\\S{1,${Math.max(1, columns)}}`, "gu"),
  ) ?? [];

const escape = (text: string): string =>
  text.replace(/\p{Cc}/gu, " ").replace(/[&<>]/g, (character) => `&#${character.charCodeAt(0)};`);

/** Answers a language model's request for a picture. */
export async function paint(asked: LanguageRequest): Promise<Response | undefined> {
  const options = asked.providerOptions?.google;
  if (!options?.responseModalities?.includes("IMAGE")) return undefined;
  const picture = await drawPicture(lastText(asked, "user"), sizeOf(options.imageConfig?.aspectRatio));
  return wholeAnswer({ type: "file", mediaType: "image/png", data: picture.toString("base64") });
}

/** Answers a request to revise a frame's prompt: the old prompt, with the note. */
export function revisePrompt(asked: LanguageRequest): Response | undefined {
  const [, prompt, note] =
    /^Current prompt:\n(.*)\n\nChange to apply:\n(.*)$/s.exec(lastText(asked, "user")) ?? [];
  if (asked.streaming || prompt === undefined) return undefined;
  return wholeAnswer({ type: "text", text: `${prompt}\n\nRevised: ${note}` });
}
