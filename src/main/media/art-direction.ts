/** What a video's brief and format say about the look of everything generated for it. */
import { briefSections, type Brief } from "../../shared/workspace/brief.ts";
import type { Workspace } from "../workspace/index.ts";

export const primaryFormat = (
  workspace: Workspace,
  slug: string,
): { width: number; height: number; aspectRatio: string } =>
  workspace.getVideo(slug).formats[0] ?? { width: 1920, height: 1080, aspectRatio: "16:9" };

export const briefSection = (brief: Brief, heading: "style guidelines" | "key messages"): string =>
  briefSections(brief.body).get(heading)?.trim() ?? "";

/** The text without blanks at its lines' ends, at most `limit` characters long. */
export function clipBlock(text: string, limit: number): string {
  const tidy = text.replace(/\s+\n/g, "\n").trim();
  return tidy.length > limit ? `${tidy.slice(0, limit - 1)}…` : tidy;
}

/** Joins the parts of a prompt whose condition holds. */
export const joinParts = (separator: string, parts: readonly (string | false | null | undefined)[]): string =>
  parts.filter(Boolean).join(separator);
