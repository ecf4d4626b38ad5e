/** What a video's brief and format say about the look of everything generated for it. */
import { briefSections, isFilled, type Brief } from "../../shared/workspace/brief.ts";
import type { Workspace } from "../workspace/index.ts";

export const primaryFormat = (
  workspace: Workspace,
  slug: string,
): { width: number; height: number; aspectRatio: string } =>
  workspace.getVideo(slug).formats[0] ?? { width: 1920, height: 1080, aspectRatio: "16:9" };

/** Empty until somebody has written it: a new brief has its headings only. */
export function briefSection(brief: Brief, heading: "style guidelines" | "key messages"): string {
  const section = briefSections(brief.body).get(heading);
  return section && isFilled(section) ? section : "";
}

/** The text without blanks at its lines' ends, at most `limit` characters long. */
export function clipBlock(text: string, limit: number): string {
  const tidy = text.replace(/\s+\n/g, "\n").trim();
  return tidy.length > limit ? `${tidy.slice(0, limit - 1)}…` : tidy;
}

/** Joins the parts of a prompt whose condition holds. */
export const joinParts = (separator: string, parts: readonly (string | false | null | undefined)[]): string =>
  parts.filter(Boolean).join(separator);
