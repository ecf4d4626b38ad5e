/** Sections that are slices of the user's transcribed recording. */
import { toMilliseconds } from "../../../../src/shared/base/times.ts";
import { withoutAudio, type Script, type ScriptSection } from "../../../../src/shared/workspace/script.ts";

/** Makes the words editable, and remembers the slice so that the section can return to it. */
export function detachFromRecording(section: ScriptSection, speakerName?: string): ScriptSection {
  if (!section.recording) return section;
  const { text, speakerId, transcript } = section;
  const { recording, ...rest } = withoutAudio(section);
  return { ...rest, transcribed: { ...recording!, text, speakerId, speakerName, transcript } };
}

export function reattachToRecording(section: ScriptSection): ScriptSection {
  if (!section.transcribed) return section;
  const { transcribed, take: _take, ...rest } = withoutAudio(section);
  const { path, start, end, text, speakerId, transcript } = transcribed!;
  return {
    ...rest,
    text,
    speakerId,
    transcript,
    durationSeconds: toMilliseconds(end - start),
    recording: { path, start, end },
  };
}

/** A section's slice is cut from the video with it. The recording's file stays as it is. */
export function removeSection({ script, sectionId }: { script: Script; sectionId: string }): Script {
  const section = script.sections.find(({ id }) => id === sectionId);
  const sections = script.sections.filter((other) => other !== section);
  const slice = sliceOf(script, section);
  if (!slice) return { ...script, sections };
  const removed = [...(script.recording!.removed ?? []), { start: slice.start, end: slice.end }];
  return {
    ...script,
    sections,
    recording: { ...script.recording!, removed: removed.sort((a, b) => a.start - b.start) },
  };
}

/** Takes back the cut that the section's removal has made. */
export function withSlice(script: Script, section: ScriptSection): Script {
  const slice = sliceOf(script, section);
  if (!slice) return script;
  const removed = script.recording!.removed?.filter(
    ({ start, end }) => start !== slice.start || end !== slice.end,
  );
  return { ...script, recording: { ...script.recording!, removed } };
}

/** What a section has, or had, of the script's recording. */
function sliceOf({ recording }: Script, section: ScriptSection | undefined) {
  const slice = section?.recording ?? section?.transcribed;
  return slice && slice.path === recording?.path ? slice : undefined;
}
