import { BACKGROUND_PROP, readBackground, type BackgroundEffect } from "../../../src/shared/background.ts";
import { CLIP_AUDIO_PROP, readClipAudio } from "../../../src/shared/clip-audio.ts";
import type { SceneClip } from "../../../src/shared/schema/browser.ts";
import type { FileBackgrounds } from "../../../src/shared/studio-protocol.ts";

export type Props = Record<string, unknown>;

const EFFECTS = [CLIP_AUDIO_PROP, BACKGROUND_PROP] as const;
export type EffectName = (typeof EFFECTS)[number];

/** What a clip's component is given, without the app's own two props, which are edited in sections of their own. */
export function componentProps(props: Props): Props {
  const { [CLIP_AUDIO_PROP]: _audio, [BACKGROUND_PROP]: _background, ...rest } = props;
  return rest;
}

/** Puts the app's own props back, always last. A key of that name that was typed counts while none is stored. */
export function withEffects(props: Props, effects: Props): Props {
  const stored = EFFECTS.filter((name) => effects[name]).map((name) => [name, effects[name]]);
  return { ...props, ...Object.fromEntries(stored) };
}

/** Changes one of the app's own props from what is stored; null removes it. */
export const withEffect = (props: Props, name: EffectName, change: (stored: unknown) => unknown): Props =>
  withEffects(componentProps(props), { ...props, [name]: change(props[name]) });

/**
 * The scene that a clip has an effect from: the nearest one with that prop. It also hides an outer scene's effect
 * when its own does nothing, because props are merged whole.
 */
const sceneWith = (ancestors: readonly SceneClip[], name: EffectName) =>
  ancestors.findLast(({ props }) => props && Object.hasOwn(props, name));

export function inheritedClipAudio(ancestors: readonly SceneClip[]) {
  const scene = sceneWith(ancestors, CLIP_AUDIO_PROP);
  const settings = readClipAudio(scene?.props?.[CLIP_AUDIO_PROP]);
  return scene && settings ? { from: scene.title, settings } : null;
}

export function inheritedClipBackground(ancestors: readonly SceneClip[]) {
  const scene = sceneWith(ancestors, BACKGROUND_PROP);
  const effect = readBackground(scene?.props?.[BACKGROUND_PROP]);
  return scene && effect ? { from: scene.title, effect } : null;
}

/** The background that a clip shows without one of its own, and where that comes from. */
export function backgroundFromElsewhere(
  ancestors: readonly SceneClip[],
  footage: readonly string[],
  fileBackgrounds: FileBackgrounds,
): { source: string; effect: BackgroundEffect } | null {
  const inherited = inheritedClipBackground(ancestors);
  if (inherited) return { source: `the scene "${inherited.from}"`, effect: inherited.effect };
  const path = footage.find((path) => Object.hasOwn(fileBackgrounds, path));
  return path === undefined ? null : { source: "the Media tab", effect: fileBackgrounds[path]! };
}
