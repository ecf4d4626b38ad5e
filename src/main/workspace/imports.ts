import fs from "node:fs";
import path from "node:path";
import { assetKind, type AssetEntry, type MediaKind } from "../../shared/workspace/files.ts";
import { assertFolderExists } from "./damage.ts";
import { entry } from "./files.ts";
import { MEDIA_FOLDERS, WINDOWS_DEVICE } from "./paths.ts";
import { copyFrom, placeFile, type WriteStep } from "./place-file.ts";

export interface NewAsset {
  fileName: string;
  kind: MediaKind;
  write: WriteStep;
}

export async function placeAsset(root: string, { fileName, kind, write }: NewAsset): Promise<AssetEntry> {
  assertFolderExists(root);
  const file = await placeFile(path.join(root, MEDIA_FOLDERS[kind], path.basename(fileName)), write);
  return { ...entry(root, file), assetKind: kind };
}

/** Copies files into the workspace, one after the other, and answers them in the same order. */
export async function importAssets(root: string, sources: readonly string[]): Promise<AssetEntry[]> {
  const assets: AssetEntry[] = [];
  for (const source of sources) {
    assets.push(
      await placeAsset(root, { fileName: source, kind: mediaKind(source), write: copyFrom(source) }),
    );
  }
  return assets;
}

export const importMedia = (root: string, sources: readonly string[]): Promise<AssetEntry[]> =>
  importAssets(
    root,
    sources.filter((source) => assetKind(source) !== "other"),
  );

/** Keeps pasted media, which come as bytes with a name that anything may be in. */
export async function importMediaBytes(
  root: string,
  { fileName, data }: { fileName: string; data: Uint8Array },
): Promise<AssetEntry> {
  const name = cleanFileName(fileName) || "asset";
  return placeAsset(root, {
    fileName: name,
    kind: mediaKind(name),
    write: (destination) => fs.promises.writeFile(destination, data),
  });
}

/** The last part of a name, each run of characters that some disk refuses made one "_"; "con.png" gives "_con.png". */
export const cleanFileName = (fileName: string): string =>
  path
    .basename(fileName)
    .replace(/[^A-Za-z0-9_.\- ]+/g, "_")
    .replace(WINDOWS_DEVICE, "_$&");

function mediaKind(fileName: string): MediaKind {
  const kind = assetKind(fileName);
  if (kind === "other") throw new Error("Drop a photo, image, audio file, or video.");
  return kind;
}
