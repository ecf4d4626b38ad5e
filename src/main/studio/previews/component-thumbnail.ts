import { errorText } from "../../../shared/base/errors.ts";
import type { LoadMessage } from "../../../shared/stage-protocol.ts";
import { COMPONENT_CLIP_ID, type ComponentThumbnailResult } from "../../../shared/studio-protocol.ts";
import type { RenderWindow } from "../../render/index.ts";
import type { Workspace } from "../../workspace/index.ts";
import { ComponentCompiler } from "../compiler.ts";
import { assetVersion, showsMedia } from "./asset-version.ts";
import { captureSmall, glance, isBlank, pictureUrl } from "./pictures.ts";
import { inPreviewWindow } from "./preview-window.ts";
import { previewKey, RecentPreviews } from "./recent.ts";
import { componentManifest, componentSetup } from "./setup.ts";

const HEIGHT = 144;
/** Parts of a component's length at which it may be worth a look: it often begins and ends with nothing. */
const POSTER_POINTS = [0.5, 0.4, 0.6, 0.3, 0.7, 0.2, 0.8];

const recent = new RecentPreviews<ComponentThumbnailResult>();

/** A still of a component as its file is now, or what there is in place of one. */
export async function componentThumbnail({
  workspace,
  component,
}: {
  workspace: Workspace;
  /** Its path in the workspace. */
  component: string;
}): Promise<ComponentThumbnailResult> {
  try {
    const compiler = new ComponentCompiler(workspace.root);
    const { module } = await compiler.build(component).finally(() => compiler.dispose());
    if (module.code === null) return { kind: "error", message: module.error ?? "Compile error" };

    const manifest = componentManifest(component, componentSetup(workspace, component));
    const load: LoadMessage = {
      type: "load",
      manifest,
      transparentIsolation: true,
      componentMap: { [component]: component },
      modules: [module],
      assetBase: `qx-media://${workspace.manifest.id}/`,
      assetVersion: showsMedia([module]) ? await assetVersion(workspace) : 0,
      view: { formatId: "", focusStack: [], isolatedClipId: COMPONENT_CLIP_ID, propOverrides: {} },
      frame: 0,
    };
    const key = previewKey(load);
    const known = recent.get(key);
    if (known) return known;
    const thumbnail = await inPreviewWindow(workspace.root, manifest.formats[0]!, (window) =>
      drawPoster(window, load),
    );
    recent.remember(key, thumbnail);
    return thumbnail;
  } catch (error) {
    return { kind: "error", message: errorText(error) };
  }
}

async function drawPoster(window: RenderWindow, load: LoadMessage): Promise<ComponentThumbnailResult> {
  await window.load(load, { draw: false });
  const { formats, tracks } = load.manifest;
  const last = tracks[0]!.clips[0]!.durationInFrames - 1;
  let hasSound = false;
  for (const frame of new Set(POSTER_POINTS.map((point) => Math.round(last * point)))) {
    await window.drawFrame(frame);
    hasSound ||= await window.hasSound();
    const picture = await captureSmall(window, formats[0]!, HEIGHT);
    if (isBlank(await glance(picture), "alpha")) continue;
    return { kind: "image", url: await pictureUrl(picture, HEIGHT, "png") };
  }
  return { kind: hasSound ? "audio" : "none" };
}
