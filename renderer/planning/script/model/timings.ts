import { countWords } from "../../../../src/shared/base/times.ts";
import { scriptSeconds, sectionSeconds } from "../../../../src/shared/workspace/script-length.ts";
import { asNarrated, type Script } from "../../../../src/shared/workspace/script.ts";

/** Where a section lies in the narration, in seconds. */
export interface SectionTiming {
  start: number;
  end: number;
  /** Its length is reckoned from its words. */
  estimated: boolean;
}

const timelines = new WeakMap<Script, ReturnType<typeof timelineOf>>();

/** Every row asks for it at each keystroke, so it is computed once for a script. */
export function scriptTimeline(script: Script) {
  if (!timelines.has(script)) timelines.set(script, timelineOf(script));
  return timelines.get(script)!;
}

/** A slice of the recording lies where it was said; any other section follows the one before. */
function timelineOf(script: Script) {
  const { sections } = asNarrated(script);
  const timings = new Map<string, SectionTiming>();
  let end = 0;
  for (const section of sections) {
    const start = section.recording?.start ?? end;
    end = section.recording?.end ?? start + sectionSeconds(section);
    timings.set(section.id, {
      start,
      end,
      estimated: !section.recording && section.durationSeconds === undefined,
    });
  }
  return {
    timings,
    seconds: scriptSeconds(script),
    words: sections.reduce((sum, { text }) => sum + countWords(text), 0),
  };
}
