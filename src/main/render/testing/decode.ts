import { execFileSync } from "node:child_process";
import type { Size } from "../../../platform/contract.ts";
import { ffmpegPath, KEEP_TIMES } from "../ffmpeg/index.ts";

const decode = (file: string, ...args: string[]): Buffer =>
  execFileSync(ffmpegPath(), ["-v", "error", "-i", file, ...args, "-"], { maxBuffer: 1e9 });

/** Bits of a painted number. */
const BITS = 11;

/** JSX that paints the number `frame` as black and white bars over its whole parent. */
export const BARS = `Array.from({ length: ${BITS} }, (_, bit) => <div key={bit} style={{ position: "absolute",
  top: 0, height: "100%", left: \`\${(bit * 100) / ${BITS}}%\`, width: \`\${100 / ${BITS}}%\`,
  background: (frame >> bit) & 1 ? "#fff" : "#000" }} />)`;

/** ffmpeg's filter that does the same to footage. */
export const BARS_FILTER = `geq=lum='if(bitand(N,pow(2,floor(X*${BITS}/W))),235,16)':cb=128:cr=128`;

/** The numbers that the frames of a film show, in the given part of the picture. */
export function barNumbers(file: string, part = "crop=iw:ih"): number[] {
  const sampled = `${part},scale=${BITS}:1:flags=area,format=gray`;
  const levels = decode(file, "-vf", sampled, "-f", "rawvideo");
  return Array.from({ length: levels.length / BITS }, (_, frame) => {
    const row = levels.subarray(frame * BITS, (frame + 1) * BITS);
    return row.reduce((number, level, bit) => number + (level > 127 ? 2 ** bit : 0), 0);
  });
}

/** The colour in the middle of a film's first frame, as a player shows it. */
export const middleColour = (file: string): number[] => [
  ...decode(file, "-frames:v", "1", "-vf", "crop=2:2,scale=1:1,format=rgb24", "-f", "rawvideo"),
];

/** The frames of a film, as pixels of three bytes. */
export function filmFrames(file: string, { width, height }: Size): Buffer[] {
  const pixels = decode(file, "-vf", "format=rgb24", "-f", "rawvideo");
  const length = 3 * width * height;
  return Array.from({ length: pixels.length / length }, (_, frame) =>
    pixels.subarray(frame * length, (frame + 1) * length),
  );
}

const RATE = 16_000;

/** Returns how loud one pitch is in a film's sound around a second: 1 for a full tone. */
export function soundOf(file: string): (hertz: number, second: number) => number {
  const bytes = decode(
    file,
    "-vn",
    "-af",
    `${KEEP_TIMES},pan=mono|c0=c0`,
    "-ar",
    String(RATE),
    "-f",
    "f32le",
  );
  const samples = new Float32Array(bytes.buffer, bytes.byteOffset, bytes.length / 4);
  return (hertz, second) => {
    const length = RATE / 20;
    const start = Math.round(second * RATE - length / 2);
    let real = 0;
    let imaginary = 0;
    for (let index = 0; index < length; index++) {
      const angle = (2 * Math.PI * hertz * index) / RATE;
      const value = samples[start + index] ?? 0;
      real += value * Math.cos(angle);
      imaginary += value * Math.sin(angle);
    }
    return (2 * Math.hypot(real, imaginary)) / length;
  };
}
