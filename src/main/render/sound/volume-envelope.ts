/**
 * A sound's volume over time, turned into one ffmpeg filter. An envelope has the linear gain of each frame.
 */

/** Gains that differ by less sound the same; a gain below it is silence. */
const EPS = 0.0001;

/** Frames from `startFrame` up to, not including, `endFrame`. A ramp reaches `to` on its last frame. */
export type VolumeSegment = { startFrame: number; endFrame: number } & (
  { type: "plateau"; gain: number } | { type: "ramp"; from: number; to: number }
);

const same = (a: number, b: number) => Math.abs(a - b) < EPS;

/** Splits an envelope into steady and evenly changing stretches, which follow each other without a gap. */
export function detectVolumeSegments(envelope: readonly number[]): VolumeSegment[] {
  const segments: VolumeSegment[] = [];
  let startFrame = 0;
  while (startFrame < envelope.length) {
    const first = envelope[startFrame]!;
    const step = (envelope[startFrame + 1] ?? first) - first;
    let endFrame = startFrame + 1;
    if (same(step, 0)) {
      // Compared with the first value, so that a slow drift doesn't pass for silence or a steady level.
      while (endFrame < envelope.length && same(envelope[endFrame]!, first)) endFrame++;
      segments.push({ type: "plateau", startFrame, endFrame, gain: first });
    } else {
      while (endFrame < envelope.length && same(envelope[endFrame]! - envelope[endFrame - 1]!, step))
        endFrame++;
      segments.push({ type: "ramp", startFrame, endFrame, from: first, to: envelope[endFrame - 1]! });
    }
    startFrame = endFrame;
  }
  return segments;
}

const fmtGain = (gain: number) => (Math.abs(gain) < EPS ? "0" : String(Number(gain.toFixed(6))));

/** ffmpeg reads expressions that are nested up to about 90 deep. */
const MAX_CHAIN = 32;

/** The gain as an ffmpeg expression of the time `t` in seconds. */
function buildVolumeExpression({
  segments,
  fps,
}: {
  segments: readonly VolumeSegment[];
  fps: number;
}): string {
  const last = segments.at(-1);
  if (!last) return "0";
  const until = ({ endFrame }: VolumeSegment) => `lt(t,${(endFrame / fps).toFixed(6)})`;
  if (segments.length > MAX_CHAIN) {
    const middle = segments.length >> 1;
    const [earlier, later] = [segments.slice(0, middle), segments.slice(middle)];
    const [before, after] = [earlier, later].map((half) => buildVolumeExpression({ segments: half, fps }));
    return `if(${until(earlier.at(-1)!)},${before},${after})`;
  }
  return segments
    .slice(0, -1)
    .reduceRight(
      (rest, segment) => `if(${until(segment)},${segmentExpression(segment, fps)},${rest})`,
      segmentExpression(last, fps),
    );
}

function segmentExpression(segment: VolumeSegment, fps: number): string {
  if (segment.type === "plateau") return fmtGain(segment.gain);
  const { startFrame, endFrame, from, to } = segment;
  const steps = endFrame - 1 - startFrame;
  if (steps <= 0 || same(from, to)) return fmtGain(to);
  const line = `${fmtGain(from)}+(${fmtGain(to)}-${fmtGain(from)})*(t-${(startFrame / fps).toFixed(6)})/${(steps / fps).toFixed(6)}`;
  // The line runs on until the next frame begins. Two frames may be a jump, which would so be made twice.
  if (steps === 1) return `${to > from ? "min" : "max"}(${fmtGain(to)},${line})`;
  // Below 0 it would bring the sound back, upside down.
  return to + (to - from) / steps < 0 ? `max(0,${line})` : line;
}

const escapeFilterExpr = (expression: string) => expression.replaceAll(",", "\\,");

/** The whole filter. It stands where `t` is 0 at the envelope's first frame. */
export function volumeFilterFromEnvelope({
  volumePerFrame,
  fps,
}: {
  volumePerFrame: readonly number[];
  fps: number;
}): string {
  const first = volumePerFrame[0] ?? 0;
  if (volumePerFrame.every((gain) => gain <= EPS)) return "volume=0";
  if (volumePerFrame.every((gain) => same(gain, first))) return `volume=${fmtGain(first)}`;
  const expression = buildVolumeExpression({ segments: detectVolumeSegments(volumePerFrame), fps });
  return `volume='${escapeFilterExpr(expression)}':eval=frame`;
}
