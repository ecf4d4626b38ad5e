import { SerialQueue } from "../src/shared/base/serial-queue.ts";
import type { HostMessage, LoadMessage, UpdateMessage } from "../src/shared/stage-protocol.ts";
import { assetBase, setAssetBase } from "./engine/media/source.ts";
import { listenToHost, post } from "./host.ts";
import { keepUnchanged } from "./keep-unchanged.ts";
import { loadModules } from "./modules/load.ts";
import {
  describeThrown,
  reportFrame,
  reportPreviewStatus,
  reportStageError,
  takeBackErrors,
} from "./reports.ts";
import { state } from "./state.ts";
import { draw } from "./view/draw.tsx";
import { loadFontsAhead } from "./view/fonts.ts";
import { pause, play, seek } from "./view/playback.ts";

const messages = new SerialQueue();

export function startPreview(): void {
  void messages.run(loadFontsAhead);
  listenToHost(queueMessage);
}

/** Handles messages one after another, each when the one before has finished, also loading its modules. */
function queueMessage(message: HostMessage): void {
  messages
    .run(() => handle(message))
    .catch((thrown) => reportStageError({ kind: "async", ...describeThrown(thrown) }));
}

async function handle(message: HostMessage): Promise<void> {
  switch (message.type) {
    case "play":
      return play();
    case "pause":
      return pause();
    case "setTheme":
      document.documentElement.dataset.theme = message.dark ? "dark" : "light";
      return;
    case "load":
      await load(message);
      break;
    case "update":
      await update(message);
      takeBackErrors();
      break;
    case "view":
      state.view = keepUnchanged(state.view, message.view);
      takeBackErrors();
      break;
    case "seek":
      seek(Math.max(0, Math.round(message.frame)));
      break;
    case "setMuted":
      state.muted = message.muted;
      break;
    case "setLoop":
      state.loop = message.loop;
      break;
  }
  draw();
  reportFrame();
  reportPreviewStatus();
}

/** The new state takes its place all at once, when its modules are there. */
export async function load(message: LoadMessage): Promise<void> {
  post({ type: "previewStatus", state: "loading", message: "Preparing preview…" });
  setAssetBase(message.assetBase, message.assetVersion);
  const loaded = await loadModules(new Map(), message.modules, new Set(message.disabledModules));
  const { manifest, componentMap, view, frame, assetVersion, backgrounds = {} } = message;
  const transparentIsolation = message.transparentIsolation === true;
  Object.assign(state, { manifest, componentMap, view, frame, assetVersion, backgrounds, loaded });
  state.transparentIsolation = transparentIsolation;
}

async function update(message: UpdateMessage): Promise<void> {
  const { manifest, componentMap, removedModules = [], assetVersion, backgrounds } = message;
  if (manifest || componentMap || message.modules || message.removedModules) {
    post({ type: "previewStatus", state: "loading", message: "Updating preview…" });
  }
  const kept = new Map(state.loaded);
  for (const id of removedModules) kept.delete(id);
  const modules = new Map(message.modules?.map((module) => [module.id, module]));
  if (assetVersion && assetVersion !== state.assetVersion) {
    setAssetBase(assetBase(), assetVersion);
    // A component may keep a file's address in a constant.
    for (const { id, version, code, component } of kept.values()) {
      if (component && code?.includes("staticFile") && !modules.has(id))
        modules.set(id, { id, version, code });
    }
  }
  if (modules.size > 0 || kept.size !== state.loaded.size) {
    state.loaded = await loadModules(kept, [...modules.values()]);
  }
  if (manifest) state.manifest = keepUnchanged(state.manifest, manifest);
  if (componentMap) state.componentMap = keepUnchanged(state.componentMap, componentMap);
  if (backgrounds) state.backgrounds = keepUnchanged(state.backgrounds, backgrounds);
  if (assetVersion) state.assetVersion = assetVersion;
}
