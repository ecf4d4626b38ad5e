/** How long a script takes to say, in seconds. */
import { estimateSpeechSeconds } from "../base/times.ts";
import { asNarrated, type Script, type ScriptRecording, type ScriptSection } from "./script.ts";

/** As long as its sound. Without one its words say how long it will be. */
export const sectionSeconds = ({ durationSeconds, text }: ScriptSection) =>
  durationSeconds ?? estimateSpeechSeconds(text);

/** How many seconds of a stretch of the recording are cut. */
export const removedWithin = ({
  removed = [],
  start,
  end,
}: Pick<ScriptRecording, "removed"> & { start: number; end: number }) =>
  removed.reduce(
    (sum, range) => sum + Math.max(0, Math.min(end, range.end) - Math.max(start, range.start)),
    0,
  );

/** The recording goes on from one of its slices to the next with the pause between, unless another sound comes first. */
export function scriptSeconds(script: Script): number {
  const { sections, recording } = asNarrated(script);
  const removed = recording?.removed;
  let total = 0;
  let heardUntil: number | undefined = 0;
  for (const section of sections) {
    const slice = section.recording;
    if (slice) {
      const start = Math.min(heardUntil ?? slice.start, slice.start);
      total += slice.end - start - removedWithin({ removed, start, end: slice.end });
    } else total += sectionSeconds(section);
    heardUntil = slice?.end;
  }
  return total;
}
