import type { ReactNode } from "react";
import { isComponentClip, isSceneClip, type VideoManifest } from "../../src/shared/schema/manifest.ts";
import { allClipPlacementsFromManifest } from "../../src/shared/schema/placements.ts";
import type { StageView } from "../../src/shared/stage-protocol.ts";
import { AbsoluteFill, SceneProvider, Sequence } from "../engine/core/index.ts";
import { ComponentClipView } from "../engine/transitions/composition.tsx";
import { CompositionFromManifest } from "../engine/transitions/index.ts";
import { componentsFor } from "../modules/clip-wrapper.tsx";
import { withoutHiddenTracks } from "./hidden-tracks.ts";

/** What a view draws: a clip alone, the scene that was stepped into, or the whole video. */
export function composeView(
  manifest: VideoManifest,
  view: StageView,
): { isolated: boolean; content: ReactNode } {
  const components = componentsFor(manifest);
  const all = allClipPlacementsFromManifest(manifest);
  const shown = withoutHiddenTracks({ manifest, hidden: view.hiddenTracks ?? [] });

  const alone = all.find(({ clip }) => clip.id === view.isolatedClipId && isComponentClip(clip));
  if (alone && isComponentClip(alone.clip)) {
    const { clip, ancestors } = alone;
    const content = (
      <AbsoluteFill>
        <Sequence durationInFrames={clip.durationInFrames}>
          <SceneProvider sceneId={clip.id}>
            <ComponentClipView
              clip={clip}
              components={components}
              ancestors={ancestors}
              override={view.propOverrides[clip.id]}
            />
          </SceneProvider>
        </Sequence>
      </AbsoluteFill>
    );
    return { isolated: true, content };
  }

  const composition = { components, scenePropOverrides: view.propOverrides };
  const focus = view.focusStack.at(-1);
  const scene =
    focus === undefined
      ? undefined
      : [...(shown === manifest ? [] : allClipPlacementsFromManifest(shown)), ...all].find(
          ({ clip }) => clip.id === focus && isSceneClip(clip),
        );
  if (scene && isSceneClip(scene.clip)) {
    const { clip, ancestors } = scene;
    const content = (
      <CompositionFromManifest
        {...composition}
        manifest={{ ...shown, tracks: clip.tracks }}
        ancestors={[...ancestors, clip]}
      />
    );
    return { isolated: false, content };
  }
  return { isolated: false, content: <CompositionFromManifest {...composition} manifest={shown} /> };
}
