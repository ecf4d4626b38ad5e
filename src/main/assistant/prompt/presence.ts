/** What the user is looking at, from the records that the editor sends with a turn. */
import type { ComponentPresence, PresenceClip, StudioPresence } from "../../../shared/assistant/chat.ts";
import { formatSeconds } from "../../../shared/base/times.ts";
import { lines } from "../texts.ts";

/**
 * A zero frame rate reads as 0 seconds instead of dividing by zero. Frame 45 at 30 fps gives 1.5s.
 */
const timeOf = (frames: number, fps: number) => formatSeconds(fps ? frames / fps : 0);
const playState = (playing: boolean) => (playing ? "playing" : "paused");

/**
 * The tab is tested before the record, so a studio record is ignored while another tab is open. On
 * the Video tab, null means that the preview has not reported yet. Both cases return a sentence,
 * not an empty text, so the model is told why the details are absent.
 */
export function studioBlock(studio: StudioPresence | null, view: string | null): string {
  if (view !== "video") return "Studio view: the Video tab is not open.";
  if (!studio) return "Studio view: the Video tab is open, but the preview is not ready yet.";
  const { frame, durationInFrames, fps, selectedClip, isolatedClip } = studio;
  // In element scope the clips in `atPlayhead` are not listed, since the playhead then runs on the
  // isolated element's own time. In the other scopes an empty list joins to an empty text, which
  // falls through to the gap wording.
  const atPlayhead =
    studio.playheadScope === "element"
      ? "the isolated element (the playhead is local to it)"
      : studio.atPlayhead.map(studioClipBrief).join("; ") || "nothing (a gap)";
  return lines(
    "Studio view (context for what the user is looking at; their message may be about something else):",
    "A scene is a nested timeline. An element is a component clip.",
    `- Format: ${studio.format}`,
    `- Playhead: ${timeOf(frame, fps)} (frame ${frame} of ${durationInFrames}, length ${timeOf(durationInFrames, fps)}), ${playState(studio.playing)}, ${scopeOf(studio)}`,
    `- Selected: ${selectedClip ? studioClipLine(selectedClip, fps) + selectionAtPlayhead(studio, selectedClip) : "none"}`,
    `- At the playhead: ${atPlayhead}`,
    `- Looking inside: ${studio.focus.map(({ id, title }) => `${title} (${id})`).join(" → ") || "the whole video"}`,
    `- Isolated: ${isolatedClip ? studioClipLine(isolatedClip, fps) : "none"}`,
    `- Lower panel: ${studio.panel}`,
    `- Unsaved edits: ${studio.unsaved ? "yes (disk may be a moment behind)" : "no"}`,
  );
}

/**
 * Says what the frame number is counted from, because the same number means another moment in a
 * scene, in an isolated element and on the whole video. Element scope without an isolated clip
 * falls through to the whole-video wording.
 */
function scopeOf({ playheadScope, isolatedClip, focus }: StudioPresence): string {
  if (playheadScope === "element" && isolatedClip) {
    return `inside isolated element "${isolatedClip.title}" (${isolatedClip.id}). This frame counts from the start of that element.`;
  }
  // The last entry of `focus` is the deepest scene on the path. Another scope gives false and an
  // empty path gives undefined, and both end in the whole-video text.
  const scene = playheadScope === "scene" && focus.at(-1);
  return scene
    ? `inside scene "${scene.title}" (${scene.id}). This frame counts from the start of that scene.`
    : "on the whole video.";
}

/**
 * The end time is the start plus the length, so it marks the first frame after the clip. A clip at
 * frame 30 with 60 frames at 30 fps reads 1s–3s.
 */
function studioClipLine(clip: PresenceClip, fps: number): string {
  const { kind, title, id, trackTitle, trackId, startFrame, durationInFrames, component } = clip;
  return (
    `${kind} "${title}" (${id}) on track "${trackTitle}" (${trackId}), ${timeOf(startFrame, fps)}–${timeOf(startFrame + durationInFrames, fps)}, ` +
    `starts at frame ${startFrame} for ${durationInFrames} frames${component ? `, component ${component}` : ""}`
  );
}

/**
 * Leaves out times and the track's id, because several of these can be joined on one line.
 */
const studioClipBrief = ({ kind, title, id, component, trackTitle }: PresenceClip) =>
  `${kind} "${title}" (${id})${component ? ` (${component})` : ""} on "${trackTitle}"`;

/**
 * The returned sentence starts with a space, as it is appended directly to the clip's line.
 */
function selectionAtPlayhead(
  { selectedLocalFrame: frame, playheadScope, fps }: StudioPresence,
  clip: PresenceClip,
) {
  // Local frame 0 is the clip's first frame and a valid position, so the test is for a number and
  // not for a truthy value.
  if (typeof frame === "number") {
    return ` The playhead is ${timeOf(frame, fps)} into it (local frame ${frame} of ${clip.durationInFrames}).`;
  }
  return playheadScope === "element"
    ? " The playhead is inside an isolated element, not on this clip."
    : " The playhead is outside this clip.";
}

/** Empty unless a file is open in the Components tab. */
export function componentBlock(component: ComponentPresence | null, view: string | null): string {
  // The record is ignored on other tabs, so "this component" is not explained while the user looks
  // elsewhere.
  if (view !== "components" || !component) return "";
  const { path, name, unsaved, usages, preview, compileError, runtimeError } = component;
  return lines(
    "# Open component",
    `The user has ${path} ("${name}") open in the component editor. When they say "this component" or "it", they mean this file.`,
    unsaved
      ? "The editor has unsaved changes, so the file on disk may differ from what they see. Ask before overwriting it."
      : "The editor matches the file on disk.",
    `Used by: ${usages.map(usageOf).join("; ") || "no video uses it yet"}.`,
    preview ? previewLine(preview) : "The preview panel is closed.",
    compileError && `Compile error in the editor's text: ${compileError}`,
    runtimeError && `Runtime error in the preview: ${runtimeError}`,
  );
}

/**
 * Serves both the list of usages and the clip that the preview borrows its props from, so the
 * model sees one clip written the same way in both.
 */
const usageOf = ({ clipTitle, clipId, video }: { clipTitle: string; clipId: string; video: string }) =>
  `"${clipTitle}" (${clipId}) in ${video}`;

function previewLine({
  playing,
  frame,
  durationInFrames,
  fps,
  propsFrom,
}: NonNullable<ComponentPresence["preview"]>) {
  // The 5 seconds are fixed text, not derived from `durationInFrames`, so they must be kept in
  // step with the preview's default length.
  const source = propsFrom
    ? `the props and length of ${usageOf(propsFrom)}`
    : "its default props over 5 seconds";
  return `The preview panel is open, ${playState(playing)} at ${timeOf(frame, fps)} (frame ${frame} of ${durationInFrames}). It renders the component alone with ${source}.`;
}
