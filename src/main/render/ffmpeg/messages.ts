/** What ffmpeg and ffprobe write on their error output, in the same words for every version. */

export const NO_H264 =
  "This FFmpeg was built without libx264, which Ostrel needs for every video. Install a complete build of FFmpeg.";

const PLAYLIST = "The file is a playlist, or in a format that Ostrel doesn't read.";

const REWORDED: readonly [RegExp, string][] = [
  [/^.*Unknown encoder 'libx264'.*$/gm, NO_H264],
  // From 7 on, in three lines what was one before.
  [
    /^.*Error opening input: (.*)\nError opening input file (.*)\.\nError opening input files: .*$/gm,
    "$2: $1",
  ],
  // Else it would list every format.
  [/^.*Format not on whitelist.*$/gm, PLAYLIST],
  [new RegExp(`^${PLAYLIST}\n(.*): Invalid argument$`, "gm"), `$1: ${PLAYLIST}`],
];

/** An error output with sentences in place of reports that nobody could act on. */
export const explain = (stderr: string): string =>
  REWORDED.reduce((text, [report, sentence]) => text.replace(report, sentence), stderr);

/** Lines that follow the one with the reason, whatever that was. There are more of them from 7 on. */
const CLOSING =
  /^(\[.*\] )?(Error (opening output files?|selecting an encoder|reinitializing filters|sending frames to consumers|while processing the decoded data)|Failed to inject frame into filter network|Could not open encoder before EOF|Task finished with error code|Terminating thread with return code|Nothing was written into output file|(frame|size)= |video:|Conversion failed!)/;
/** What a measuring filter reports when it closes, also after a failure. */
const SUMMARY = /^\[.*\] Summary:\n(( .*)?\n)*/gm;

/** The last lines that give a reason, as one. */
export const lastLines = (text: string, count: number): string =>
  explain(text)
    .replace(SUMMARY, "")
    .split("\n")
    .map((line) => line.trim())
    .filter((line) => line && !CLOSING.test(line))
    .slice(-count)
    .join(" ");

/** Whether an output is complete. Before version 7, ffmpeg ends with 0 when the disk is full only at the last write. */
export const wroteAll = (code: number | null, stderr: string): boolean =>
  code === 0 && !/Error (writing trailer|closing file)/.test(stderr);
