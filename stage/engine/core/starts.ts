/**
 * Absolute frames at which sequences begin that were not drawn yet. What they hold is unknown until then, so
 * whoever collects the sounds of a video has to visit these frames too.
 */
const starts = new Set<number>();

export function noteStart(frame: number): void {
  starts.add(frame);
}

export const notedStarts = (): number[] => [...starts].sort((a, b) => a - b);

export const forgetStarts = (): void => starts.clear();
