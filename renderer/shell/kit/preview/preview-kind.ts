import { assetKind, type MediaKind } from "../../../../src/shared/workspace/files.ts";

export type PreviewKind = "component" | MediaKind;

/** Whether and how a file can be previewed, by its name. */
export function previewKindFor(path: string): PreviewKind | undefined {
  if (/\.(tsx|jsx)$/i.test(path)) return "component";
  const kind = assetKind(path);
  return kind === "other" ? undefined : kind;
}
