import { posix } from "node:path";
import { excerpt } from "../../shared/base/excerpt.ts";
import type { Diagnostic } from "../../shared/studio-protocol.ts";
import { ALIGNMENT_EXTENSION, wordsFromAlignment } from "../../shared/transcript.ts";
import { asNarrated, type ScriptSection } from "../../shared/workspace/script.ts";
import { videoPaths } from "../../shared/workspace/videos.ts";
import { isNamedIn, MEDIA_FOLDERS, namingTexts, usedTexts, type Workspace } from "../workspace/index.ts";

/** The assistant finds what is beyond these by checking again. */
const MOST_LISTED = 20;

/**
 * Returns a problem when a film and its script have different narration: the film lacks the sound of a section, or plays
 * one that no section has any more. Only narration has a timing file beside it, so music and effects don't count. A film
 * without any narration isn't meant to have one.
 */
export function outdatedNarration(workspace: Workspace, slug: string): Diagnostic | null {
  try {
    return compare(workspace, slug);
  } catch {
    return null; // The script can't be read, which its own tab says.
  }
}

function compare(workspace: Workspace, slug: string): Diagnostic | null {
  const { manifest } = videoPaths(slug);
  const film = usedTexts(namingTexts(workspace), manifest);
  const isPlayed = (file: string): boolean => film.some((text) => isNamedIn(text, file));

  const sections = asNarrated(workspace.getScript(slug)).sections.map(
    ({ id, text, durationSeconds, audio, take, recording }): Spoken => {
      // A take's sound may also come with its camera video.
      const sounds = [audio, take?.video, recording?.path].filter((file) => file !== undefined);
      return { id, text, durationSeconds, sounds };
    },
  );
  const current = new Set(sections.flatMap(({ sounds }) => sounds));
  const lacking = sections.filter(({ sounds }) => !sounds.some(isPlayed));
  const earlier = workspace
    .walk(MEDIA_FOLDERS.audio, (file) => file.endsWith(ALIGNMENT_EXTENSION))
    .map(({ path }) => ({ alignment: path, name: posix.basename(path, ALIGNMENT_EXTENSION) }))
    .flatMap(({ alignment, name }) =>
      [`${MEDIA_FOLDERS.audio}/${name}.mp3`, `${MEDIA_FOLDERS.video}/${name}.mp4`]
        .filter((file) => !current.has(file) && isPlayed(file))
        .map((file) => ({ file, text: wordsOf(workspace, alignment) || posix.basename(file) })),
    );

  const isNarrated = earlier.length > 0 || lacking.length < sections.length;
  const ready = lacking.filter(({ sounds }) => sounds.length > 0);
  if (!isNarrated || earlier.length + ready.length === 0) return null;
  return {
    id: "narration",
    severity: "warning",
    source: "manifest",
    message:
      earlier.length > 0
        ? `The film still has the earlier ${quoted(earlier)}`
        : `The film lacks ${quoted(ready)}`,
    file: manifest,
    request: fitRequest(manifest, lacking, earlier),
  };
}

/** A section of the script, with the files that say its words. */
interface Spoken extends Pick<ScriptSection, "id" | "text" | "durationSeconds"> {
  sounds: string[];
}

const quoted = ([first, ...others]: readonly { text: string }[]) =>
  `“${excerpt(first!.text)}”${others.length > 0 ? ` and ${others.length} more` : ""}`;

function wordsOf(workspace: Workspace, alignment: string): string {
  const words = wordsFromAlignment(JSON.parse(workspace.readText(alignment)));
  return words.map(({ text }) => text).join(" ");
}

function fitRequest(
  manifest: string,
  lacking: readonly Spoken[],
  earlier: readonly { file: string; text: string }[],
): string {
  const added = lacking.map(({ id, text, durationSeconds, sounds }) => {
    const length = durationSeconds ? `, ${durationSeconds.toFixed(2)} s` : "";
    const sound = sounds.length > 0 ? `${sounds.join(" with ")}${length}` : "to be narrated first";
    return `- Section ${id} (“${excerpt(text)}”): ${sound}`;
  });
  const replaced = earlier.map(({ file, text }) => `- ${file} (“${excerpt(text)}”)`);
  return [
    `The narration has changed since the film was built. Please bring ${manifest} in line with the script.`,
    ...listed("The film lacks these sections:", added),
    ...listed("It still plays these files, which are no section's any more:", replaced),
    "",
    "Fit the clips' lengths and the captions to the sections' durations and timings. A clip's new length moves only its own track, so keep the others in step.",
  ].join("\n");
}

const listed = (heading: string, items: readonly string[]): string[] => [
  ...(items.length > 0 ? [heading] : []),
  ...items.slice(0, MOST_LISTED),
  ...(items.length > MOST_LISTED ? [`- … and ${items.length - MOST_LISTED} more`] : []),
];
