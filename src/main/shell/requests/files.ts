import fs from "node:fs";
import path from "node:path";
import type { FileFilter } from "../../../platform/contract.ts";
import { AUDIO, checkPastedSize, IMAGE, VIDEO } from "../../../shared/workspace/files.ts";
import { filePeaks } from "../../render/index.ts";
import { componentPreview, componentThumbnail } from "../../studio/previews/index.ts";
import { resolveInside, toRel, type Workspace } from "../../workspace/index.ts";
import type { Shell } from "../shell.ts";
import type { ChannelsOf, Handlers } from "./handlers.ts";

/** As a dialog wants them, without their dots. */
export const extensions = (set: ReadonlySet<string>): string[] => [...set].map((one) => one.slice(1));

export const MEDIA_FILTER: FileFilter = {
  name: "Media",
  extensions: [AUDIO, IMAGE, VIDEO].flatMap(extensions),
};

/** Of what a page sent, the absolute paths of files that exist. */
export const existingFiles = (paths: unknown): string[] => (Array.isArray(paths) ? paths.filter(isFile) : []);

function isFile(file: unknown): file is string {
  try {
    return typeof file === "string" && path.isAbsolute(file) && fs.statSync(file).isFile();
  } catch {
    return false; // also where nobody may look
  }
}

/** A component's path as the workspace has it; one that leads elsewhere is refused. */
const componentIn = ({ root }: Workspace, component: string): string =>
  toRel(root, resolveInside(root, component));

export function textOrNull(workspace: Workspace, file: string): string | null {
  try {
    return workspace.readText(file);
  } catch {
    return null;
  }
}

export const fileRequests = ({ desktop, workspaces }: Shell): Handlers<ChannelsOf<"files">> => ({
  "files:list": (request, folder) => workspaces.requireWorkspace(request).listDir(folder),
  "files:read": (request, file) => workspaces.requireWorkspace(request).readText(file),

  "files:write": (request, file, content, base) => {
    const workspace = workspaces.requireWorkspace(request);
    const found = base === undefined ? null : textOrNull(workspace, file);
    if (found !== null && found !== base) return found;
    workspace.writeText(file, content);
    workspace.noteUserSave(file);
    return undefined;
  },

  "files:components": (request) => workspaces.requireWorkspace(request).listComponents(),

  "files:componentThumbnail": (request, component) => {
    const workspace = workspaces.requireWorkspace(request);
    return componentThumbnail({ workspace, component: componentIn(workspace, component) });
  },

  "files:componentPreview": (request, component, source, options) => {
    const workspace = workspaces.requireWorkspace(request);
    return componentPreview({
      workspace,
      component: componentIn(workspace, component),
      source: typeof source === "string" ? source : null,
      fresh: options?.fresh === true,
    });
  },

  "files:assets": (request) => workspaces.requireWorkspace(request).listAssets(),

  "files:peaks": (request, file) => {
    const { root } = workspaces.requireWorkspace(request);
    return filePeaks(resolveInside(root, file));
  },

  "files:importAssets": async (request) => {
    const workspace = workspaces.requireWorkspace(request);
    const chosen = await desktop.dialogs.open({
      parent: request.window,
      kind: "files",
      multiple: true,
      title: "Import assets",
      filters: [MEDIA_FILTER],
    });
    const imported = await workspace.importMedia(chosen ?? []);
    workspaces.notifyImported(request, imported);
    return imported;
  },

  "files:importAssetPaths": async (request, paths) => {
    const imported = await workspaces.requireWorkspace(request).importMedia(existingFiles(paths));
    workspaces.notifyImported(request, imported);
    return imported;
  },

  "files:importAssetData": async (request, fileName, data) => {
    const workspace = workspaces.requireWorkspace(request);
    if (!(data instanceof Uint8Array)) throw new Error("That file could not be read.");
    checkPastedSize(data.length);
    const imported = await workspace.importMediaBytes({ fileName, data });
    workspaces.notifyImported(request, [imported]);
    return imported;
  },
});
