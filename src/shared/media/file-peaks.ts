/** How loud a sound file is, from its start to its end. */
export interface FilePeaks {
  /** From 0 to 1, the loudest being 1, evenly spread over the file. */
  peaks: number[];
  durationSeconds: number;
}

/** Quieter sounds aren't stretched further: their noise would look like speech. */
const QUIETEST = 0.0001;

/** So many peaks, from samples between -1 and 1. */
export function downsamplePeaks(samples: ArrayLike<number>, count: number): number[] {
  if (samples.length === 0) return [];
  const edge = (index: number) => Math.floor((index * samples.length) / count);
  const loudest = Array.from({ length: count }, (_, index) => {
    const [first, end] = [edge(index), Math.max(edge(index) + 1, edge(index + 1))];
    let peak = 0;
    for (let sample = first; sample < end; sample++) peak = Math.max(peak, Math.abs(samples[sample]!));
    return peak;
  });
  const scale = Math.max(...loudest, QUIETEST);
  return loudest.map((peak) => Math.round((peak / scale) * 1000) / 1000);
}
