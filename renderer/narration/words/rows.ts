/** Lays a take's words out in sentences, with the chips that stand among them. */
import {
  keptGap,
  mapTime,
  type TakeEdits,
  type TimeRange,
} from "../../../src/shared/narration/take-edits.ts";
import { endsSentence, type WordTiming } from "../../../src/shared/transcript.ts";
import {
  indicesFrom,
  keptEnds,
  type EdgeSide,
  type FillerMark,
  type PauseMark,
  type TrimEdge,
} from "./marks.ts";

export type Token =
  | { type: "word"; index: number; cut: boolean }
  | { type: "filler"; mark: FillerMark; cut: boolean }
  | { type: "pause"; pause: PauseMark; value: number | undefined }
  | { type: "edge"; side: EdgeSide; edge: TrimEdge };

export interface Row {
  /** The indices of its words. */
  indices: readonly number[];
  /** Where it starts in the edited take. */
  time: number;
  /** Absent when all of its words are cut. */
  firstKept: number | undefined;
  /** The silence after it, when that has no chip. */
  hiddenGap: { afterIndex: number; seconds: number } | undefined;
  /** One that has gone only keeps its room. */
  tokens: (Token & { isGone?: true })[];
}

export interface EditedTranscript {
  words: readonly WordTiming[];
  fillers: readonly FillerMark[];
  pauses: readonly PauseMark[];
  edits: TakeEdits;
  segments: readonly TimeRange[];
  edges: Record<EdgeSide, TrimEdge> | undefined;
}

/** Returns the word indices of each sentence. */
export function sentencesOf(words: readonly WordTiming[]): number[][] {
  const sentences: number[][] = [];
  let first = 0;
  for (const [index, { text }] of words.entries()) {
    if (index < words.length - 1 && !endsSentence(text)) continue;
    sentences.push(indicesFrom(first, index + 1 - first));
    first = index + 1;
  }
  return sentences;
}

export function layOutRows(sentences: readonly number[][], transcript: EditedTranscript): Row[] {
  const { words, edits, segments, edges } = transcript;
  const removed = new Set(edits.removed);
  const fillers = new Map(transcript.fillers.map((mark) => [mark.index, mark]));
  const pauses = new Map(transcript.pauses.map((pause) => [pause.afterIndex, pause]));
  const [takeFirst, takeLast] = keptEnds(words, edits);

  function tokensOf(first: number, last: number): Token[] {
    const tokens: Token[] = [];
    if (edges && first <= takeFirst && takeFirst <= last)
      tokens.push({ type: "edge", side: "lead", edge: edges.lead });
    for (let index = first; index <= last; index++) {
      const start = index;
      const mark = fillers.get(index);
      // A phrase that runs on into the next sentence shows as plain words.
      if (mark && index + mark.length - 1 <= last) {
        tokens.push({
          type: "filler",
          mark,
          cut: indicesFrom(index, mark.length).every((word) => removed.has(word)),
        });
        index += mark.length - 1;
      } else tokens.push({ type: "word", index, cut: removed.has(index) });
      const pause = pauses.get(index);
      if (pause) tokens.push({ type: "pause", pause, value: edits.pauses[index] });
      if (edges && start <= takeLast && takeLast <= index)
        tokens.push({ type: "edge", side: "tail", edge: edges.tail });
    }
    return tokens;
  }

  function hiddenGapAfter(a: number | undefined): Row["hiddenGap"] {
    if (a === undefined || pauses.has(a)) return undefined;
    const gap = keptGap({ words, removed, a });
    return gap ? { afterIndex: a, seconds: gap.before + gap.after } : undefined;
  }

  return sentences.map((indices) => {
    const kept = indices.filter((index) => !removed.has(index));
    return {
      indices,
      time: mapTime(words[kept[0] ?? indices[0]!]!.start, segments),
      firstKept: kept[0],
      hiddenGap: hiddenGapAfter(kept.at(-1)),
      tokens: tokensOf(indices[0]!, indices.at(-1)!),
    };
  });
}

/** Names a token among all of a take's. */
export function tokenKey(token: Token): string {
  switch (token.type) {
    case "word":
      return `${token.index}`;
    case "filler":
      return `${token.mark.index}`;
    case "pause":
      return `after ${token.pause.afterIndex}`;
    case "edge":
      return token.side;
  }
}

/** Returns the rows with everything still where it was in `before`: chips that have come since are left out. */
export function keepPlaces(rows: readonly Row[], before: readonly Row[]): Row[] {
  const tokens = new Map(rows.flatMap((row) => row.tokens.map((token) => [tokenKey(token), token])));
  return rows.map((row, number) => ({
    ...row,
    tokens: before[number]!.tokens.map((token) => tokens.get(tokenKey(token)) ?? { ...token, isGone: true }),
  }));
}

export const tenths = (seconds: number) => `${seconds.toFixed(1)}s`;

/** Less silence than this counts as none. */
export const NO_SILENCE = 0.01;

/** What a pause's chip says, given the length that the person chose for it. */
export function pauseState(seconds: number, value: number | undefined) {
  const shortened = value !== undefined && value < seconds;
  const removed = shortened && value < NO_SILENCE;
  const outcome = removed ? "→ none" : shortened ? `→ ${tenths(value)}` : "pause";
  return { shortened, removed, text: `${tenths(seconds)} ${outcome}` };
}
