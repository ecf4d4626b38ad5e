import type { AssetEntry, AssetKind } from "../../../src/shared/workspace/files.ts";

export type NotedAsset = Pick<AssetEntry, "path" | "assetKind">;

const LABELS: Record<AssetKind, string> = { image: "Image", audio: "Audio", video: "Video", other: "File" };

/** The body with a line under "Assets" for each file that it doesn't name yet. */
export function noteAssetsInBrief({ body, assets }: { body: string; assets: readonly NotedAsset[] }): string {
  const lines = assets
    .filter(({ path }) => path && !body.includes(`\`${path}\``) && !body.includes(`<${path}>`))
    .map(({ path, assetKind }) => `- ${LABELS[assetKind] ?? "File"}: \`${path}\``);
  return lines.length === 0 ? body : appendUnderAssets({ body, bullets: [...new Set(lines)].join("\n") });
}

function appendUnderAssets({ body, bullets }: { body: string; bullets: string }): string {
  const heading = /^## Assets[^\S\n]*$/m.exec(body);
  if (!heading) {
    return `${body.trimEnd()}\n\n## Assets\n\nFiles available for this video.\n\n${bullets}\n`.trimStart();
  }
  const next = body.indexOf("\n## ", heading.index);
  if (next < 0) return `${body.trimEnd()}\n\n${bullets}\n`;
  return `${body.slice(0, next).trimEnd()}\n\n${bullets}${body.slice(next)}`;
}
