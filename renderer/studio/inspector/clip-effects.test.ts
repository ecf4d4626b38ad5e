import { expect, test } from "vitest";
import type { SceneClip } from "../../../src/shared/schema/browser.ts";
import { backgroundFromElsewhere, componentProps, inheritedClipAudio, withEffects } from "./clip-effects.ts";

const scene = (title: string, props?: Record<string, unknown>): SceneClip => ({
  id: title,
  title,
  type: "scene",
  props,
  durationInFrames: 10,
  tracks: [],
});

test("a clip inherits from the nearest scene that says anything", () => {
  const loud = scene("loud", { _audio: { gain: 30 } });
  expect(
    inheritedClipAudio([scene("soft", { _audio: { gain: -3 } }), loud, scene("plain", { a: 1 })]),
  ).toMatchObject({
    from: "loud",
    settings: { gain: 12 },
  });
  expect(inheritedClipAudio([loud, scene("neutral", { _audio: { gain: 0 } })])).toBeNull();

  const files = { "b.mp4": { mode: "blur" } } as const;
  const footage = ["a.mp4", "b.mp4"];
  expect(backgroundFromElsewhere([], footage, files)).toEqual({
    source: "the Media tab",
    effect: { mode: "blur" },
  });
  const original = scene("as it is", { _background: { mode: "original" } });
  expect(backgroundFromElsewhere([original], footage, files)).toEqual({
    source: 'the scene "as it is"',
    effect: { mode: "original" },
  });
});

test("the app's own props stay out of the component's, and come back last", () => {
  const stored = { _audio: { gain: 1 }, a: 1, _background: { mode: "blur" } };
  expect(componentProps(stored)).toEqual({ a: 1 });
  expect(JSON.stringify(withEffects({ a: 2, b: 3 }, stored))).toBe(
    '{"a":2,"b":3,"_audio":{"gain":1},"_background":{"mode":"blur"}}',
  );
  expect(withEffects({ _audio: { gain: 5 } }, {})).toEqual({ _audio: { gain: 5 } });
  expect(withEffects({ _audio: { gain: 5 } }, stored)._audio).toEqual({ gain: 1 });
});
