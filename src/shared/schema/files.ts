/** The part of the manifest's rules that needs the disk. Pages never import this file. */
import { existsSync, readFileSync } from "node:fs";
import { dirname, resolve } from "node:path";
import type { VideoManifest } from "./manifest.ts";
import {
  issueLine,
  legacyManifestErrors,
  listRequiredAudioAssets,
  timelineErrors,
  videoManifestSchema,
} from "./validation.ts";

export type ManifestCheck = { ok: true; manifest: VideoManifest } | { ok: false; errors: string[] };

export function resolveAssetPath({
  manifestPath,
  assetsRoot,
  relativePath,
}: {
  manifestPath: string;
  assetsRoot: string;
  relativePath: string;
}): string {
  return resolve(dirname(manifestPath), assetsRoot, relativePath);
}

/** One message for each audio file that clips play and that isn't there. */
export function assertAssetsExist({
  manifest,
  manifestPath,
}: {
  manifest: VideoManifest;
  manifestPath: string;
}): string[] {
  const { assetsRoot = "." } = manifest;
  return listRequiredAudioAssets(manifest)
    .map((path) => ({ path, file: resolveAssetPath({ manifestPath, assetsRoot, relativePath: path }) }))
    .filter(({ file }) => !existsSync(file))
    .map(({ path, file }) => `Missing asset: ${path} (resolved ${file})`);
}

/** The whole check of a `video.json`. Each step answers alone: later ones would only repeat its problem. */
export function validateVideoFile({
  manifestPath,
  checkAssets = true,
}: {
  manifestPath: string;
  checkAssets?: boolean;
}): ManifestCheck {
  if (!existsSync(manifestPath)) return { ok: false, errors: [`File not found: ${manifestPath}`] };
  let raw: unknown;
  try {
    raw = JSON.parse(readFileSync(manifestPath, "utf8"));
  } catch (error) {
    return { ok: false, errors: [`Invalid JSON: ${(error as Error).message}`] };
  }
  const legacy = legacyManifestErrors(raw);
  if (legacy.length > 0) return { ok: false, errors: legacy };
  const parsed = videoManifestSchema.safeParse(raw);
  if (!parsed.success) return { ok: false, errors: parsed.error.issues.map(issueLine) };
  const manifest = parsed.data;
  const errors = timelineErrors(manifest);
  if (checkAssets) errors.push(...assertAssetsExist({ manifest, manifestPath }));
  return errors.length > 0 ? { ok: false, errors } : { ok: true, manifest };
}
