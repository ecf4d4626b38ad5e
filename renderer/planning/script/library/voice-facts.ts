/** What a row of the library says about a voice. */
import type { Voice } from "../../../../src/shared/voices.ts";
import { ENGLISH_ACCENTS, findOption, LANGUAGES } from "./filters.ts";

/** The sample in the accent that is searched for, if the voice has one. */
export function previewSrc(voice: Voice, accent: string | undefined): string | undefined {
  const inAccent =
    accent &&
    voice.verifiedLanguages?.find(
      (one) => one.previewUrl && one.accent?.toLowerCase() === accent.toLowerCase(),
    );
  return inAccent ? inAccent.previewUrl : voice.previewUrl;
}

export const languageName = (code: string | undefined) =>
  code ? (findOption(LANGUAGES, code)?.label ?? code.toUpperCase()) : "Unknown language";

export const voiceFlag = ({ accent, language }: Voice) =>
  (findOption(ENGLISH_ACCENTS, accent) ?? findOption(LANGUAGES, language))?.flag;

export const titleCase = (text: string) =>
  text.replace(/[_-]+/g, " ").replace(/(?<=^|\s)\S/g, (letter) => letter.toUpperCase());

/** Rounds whole tenths, because 1.15 as a binary fraction would round down. */
export function formatCount(count: number): string {
  if (count >= 1_000_000) return `${Math.round(count / 100_000) / 10}M`;
  return count >= 1000 ? `${Math.round(count / 100) / 10}K` : String(count);
}

export function formatLibraryAge(dateUnix: number | undefined, now = Date.now()): string | undefined {
  if (!dateUnix) return undefined;
  const days = Math.max(0, Math.round((now / 1000 - dateUnix) / 86_400));
  return days >= 365 ? `${Math.round(days / 365)}y` : `${days}d`;
}
