import { listClips, type VideoFormat, type VideoManifest } from "../../../shared/schema/browser.ts";
import { COMPONENT_CLIP_ID, type ComponentSetup } from "../../../shared/studio-protocol.ts";
import type { Workspace } from "../../workspace/index.ts";

/** How long a component is shown that no clip uses. */
const DEFAULT_SECONDS = 5;
const DEFAULT_FORMAT: VideoFormat = { id: "16x9", aspectRatio: "16:9", width: 1920, height: 1080 };

/**
 * How a component is shown by itself: as in the clip of the newest video that uses it, or else with its own
 * defaults in the form of the newest video.
 */
export function componentSetup(workspace: Workspace, component: string): ComponentSetup {
  const usage = workspace.listComponents().find(({ path }) => path === component)?.usages[0];
  const slug = usage?.video ?? workspace.listVideos().find(({ error }) => error === undefined)?.slug;
  const manifest = slug === undefined ? undefined : workspace.loadManifest(slug).manifest;
  const clip = usage && manifest && listClips(manifest).find(({ id }) => id === usage.clipId);
  const fps = manifest?.fps ?? 30;
  return {
    fps,
    format: manifest?.formats[0] ?? DEFAULT_FORMAT,
    durationInFrames: Math.max(1, Math.round(clip?.durationInFrames ?? fps * DEFAULT_SECONDS)),
    props: clip?.props ?? {},
    source: usage && clip ? { video: usage.video, clipId: clip.id, clipTitle: clip.title } : null,
  };
}

/** A video that shows nothing but the component. */
export function componentManifest(component: string, setup: ComponentSetup): VideoManifest {
  const { fps, format, props, durationInFrames } = setup;
  return {
    schemaVersion: 4,
    slug: COMPONENT_CLIP_ID,
    title: component,
    fps,
    formats: [format],
    assetsRoot: ".",
    tracks: [
      {
        id: "component",
        clips: [
          {
            id: COMPONENT_CLIP_ID,
            title: component,
            type: "component",
            component,
            props,
            durationInFrames,
            gapBeforeFrames: 0,
          },
        ],
      },
    ],
  };
}
