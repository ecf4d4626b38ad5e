/** The part of the manifest's rules that needs the disk. Pages never import this file. */
import { existsSync } from "node:fs";
import { dirname, resolve } from "node:path";
import { errorText } from "../base/errors.ts";
import { readRegularJson } from "../workspace/regular-file.ts";
import type { VideoManifest } from "./manifest.ts";
import { checkManifest, listRequiredAudioAssets } from "./validation.ts";
import type { ManifestCheck } from "./validation.ts";

function resolveAssetPath({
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
function assertAssetsExist({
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

/** The content of a `video.json`, whatever it holds. */
export function readManifestFile(path: string): { ok: true; raw: unknown } | { ok: false; errors: string[] } {
  if (!existsSync(path)) return { ok: false, errors: [`File not found: ${path}`] };
  try {
    return { ok: true, raw: readRegularJson(path) };
  } catch (error) {
    return { ok: false, errors: [`Invalid JSON: ${errorText(error)}`] };
  }
}

export function validateVideoFile({
  manifestPath,
  checkAssets = true,
}: {
  manifestPath: string;
  checkAssets?: boolean;
}): ManifestCheck {
  const read = readManifestFile(manifestPath);
  if (!read.ok) return read;
  const missingFiles = (manifest: VideoManifest) => assertAssetsExist({ manifest, manifestPath });
  return checkManifest(read.raw, checkAssets ? { missingFiles } : {});
}
