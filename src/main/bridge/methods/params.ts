/** Reading a request's parameters, and writing them back as a command line. */
import { isPlainObject } from "../../../shared/base/objects.ts";
import type { Workspace } from "../../workspace/index.ts";
import { AgentFailure } from "../failure.ts";
import type { Params } from "./method.ts";

export function str(params: Params, key: string, { required = false, fallback = "" } = {}): string {
  const value = params[key];
  const text = typeof value === "string" ? value.trim() : "";
  if (!text && required) throw new AgentFailure("USAGE", `--${key} is required.`);
  return text || fallback;
}

/** Takes a list, or a text with commas. */
export function list(params: Params, key: string): string[] {
  const value = params[key];
  const items = typeof value === "string" ? value.split(",") : Array.isArray(value) ? value : [];
  return items.flatMap((item) => (typeof item === "string" && item.trim()) || []);
}

export function num(params: Params, key: string): number | undefined {
  const value = params[key];
  const number = typeof value === "string" && value.trim() ? Number(value) : value;
  return Number.isFinite(number) ? (number as number) : undefined;
}

export const flag = (params: Params, key: string): boolean => params[key] === true || params[key] === "true";

/** `String` throws for an object that has a key "toString". */
export const asText = (value: unknown): string =>
  isPlainObject(value) ? JSON.stringify(value) : String(value);

/** The slug of the video that a command is about: the named one, else the one last open, else the only one. */
export function videoOf(ws: Workspace, params: Params): string {
  const slugs = ws.listVideos().map(({ slug }) => slug);
  const hint = `Videos: ${slugs.join(", ") || "none"}.`;
  const named = str(params, "video");
  if (named && !slugs.includes(named))
    throw new AgentFailure("NOT_FOUND", `No video named "${named}".`, hint);
  const slug =
    named || slugs.find((one) => one === ws.manifest.lastVideo) || (slugs.length === 1 && slugs[0]);
  if (!slug) throw new AgentFailure("USAGE", "Which video? Pass --video <slug>.", hint);
  return slug;
}

/** Repeats a command with the options that it was given. A shell expands nothing in their values. */
export function commandLine(base: string, params: Params, keys: readonly string[]): string {
  const options = keys.flatMap((key) => {
    const value = params[key];
    const values = Array.isArray(value) ? value : typeof value === "string" && value ? [value] : [];
    return values.map((one) => `--${key} ${JSON.stringify(asText(one)).replace(/[$`]/g, "\\$&")}`);
  });
  return [base, ...options].join(" ");
}
