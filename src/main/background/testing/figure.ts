/**
 * Footage of an orange figure that walks to and fro in front of a chequered wall. The wall has next to no red, so the
 * networks of `networks.ts` find the figure exactly, and `lookAt` can tell it from whatever is behind it.
 */
import fs from "node:fs";
import path from "node:path";
import { execFileSync } from "node:child_process";
import { ffmpegPath, runFfmpeg } from "../../render/ffmpeg/index.ts";
import { probeVideo } from "../video-io/index.ts";

const FIGURE_COLOUR = [235, 120, 70];

export interface FigureFootage {
  seconds?: number;
  width?: number;
  height?: number;
  fps?: number;
  /** As a webcam records: frames are missing here and there, and the others keep their times. */
  variableRate?: boolean;
  /** A tone of 440 Hz. */
  sound?: boolean;
  /** False for a figure that stands still. */
  moves?: boolean;
  /** Further arguments for the encoder. */
  args?: string[];
}

const wall = (width: number, height: number) => {
  const square = `mod(floor(X*27/H)+floor(Y*27/H),2)`;
  return `color=s=${width}x${height}:d=1:r=1,format=gbrp,geq=r=20:g='70+110*${square}':b='110+100*${square}'`;
};

const BT709 = "scale=out_color_matrix=bt709:flags=accurate_rnd,format=yuv420p";

/** Writes the footage, as H.264 unless `args` say otherwise. The figure crosses the room once in two seconds. */
export async function writeFigureFootage(file: string, options: FigureFootage = {}): Promise<void> {
  const { seconds = 2, width = 192, height = 108, fps = 30, moves = true, args = [] } = options;
  const [r, g, b] = FIGURE_COLOUR;
  const head = "lt(hypot(X-W/2,Y-H*0.2),H*0.19)";
  const body = "lt(hypot((X-W/2)/(W*0.49),(Y-H)/(H*0.65)),1)";
  const figure = `color=s=${Math.round(height * 0.4)}x${Math.round(height * 0.75)}:d=1:r=1,format=gbrap,geq=r=${r}:g=${g}:b=${b}:a='255*max(${head},${body})'`;
  const repeated = `loop=-1:1,settb=1/${fps},setpts=N,fps=${fps}`;
  const graph = [
    `${wall(width, height)},${repeated}[wall]`,
    `${figure},${repeated}[figure]`,
    [
      `[wall][figure]overlay=format=gbrp:y=H-h:x='(W-w)*${moves ? "(0.05+0.9*(1-abs(mod(t,4)/2-1)))" : 0.5}'`,
      ...(options.variableRate ? ["select='not(between(mod(n,11),3,5))*not(eq(mod(n,7),6))'"] : []),
      BT709,
    ].join(","),
  ].join(";");
  fs.mkdirSync(path.dirname(file), { recursive: true });
  await runFfmpeg({
    args: [
      ...(options.sound ? ["-f", "lavfi", "-i", "sine=440", "-c:a", "aac"] : []),
      ...["-filter_complex", graph, ...(options.sound ? ["-map", "0:a"] : []), "-t", String(seconds)],
      ...["-fps_mode", "vfr", "-c:v", "libx264", "-preset", "veryfast", "-crf", "12", "-g", "25"],
      ...["-colorspace", "bt709", "-color_primaries", "bt709", "-color_trc", "bt709", ...args, "-y", file],
    ],
  });
}

/** Writes the photo of the empty room that the plate model needs. */
export async function writeEmptyRoom(file: string, { width = 192, height = 108 } = {}): Promise<void> {
  fs.mkdirSync(path.dirname(file), { recursive: true });
  await runFfmpeg({ args: ["-filter_complex", wall(width, height), "-frames:v", "1", "-y", file] });
}

export interface SeenFrame {
  /** The middle of the figure as a share of the width, and its width at the chest as one. */
  figureAt: number;
  figureWidth: number;
  /** The mean colour of the row above the figure's head. */
  behind: number[];
  /** How far green varies along that row: about 110 for the wall as it was filmed, little when it is blurred. */
  contrast: number;
}

/** Decodes a film or a picture, and says what each frame shows. Nothing behind the figure may be as red as it. */
export async function lookAt(file: string): Promise<SeenFrame[]> {
  const { width, height, fps } = await probeVideo(file);
  const args = ["-v", "error", "-i", file, "-vf", `fps=${fps}`, "-pix_fmt", "rgb24", "-f", "rawvideo", "-"];
  const pixels = execFileSync(ffmpegPath(), args, { maxBuffer: 2e9 });
  return Array.from({ length: pixels.length / (width * height * 3) }, (_, frame) => {
    const row = (share: number, channel: number) => {
      const start = (frame * height + Math.floor(share * height)) * width;
      return Array.from({ length: width }, (_, x) => pixels[(start + x) * 3 + channel]!);
    };
    const mean = (values: number[]) => values.reduce((sum, value) => sum + value, 0) / values.length;
    const figure = row(0.85, 0).flatMap((red, x) => (red > 150 ? [x + 0.5] : []));
    const green = row(0.13, 1);
    return {
      figureAt: mean(figure) / width,
      figureWidth: figure.length / width,
      behind: [0, 1, 2].map((channel) => Math.round(mean(row(0.13, channel)))),
      contrast: Math.max(...green) - Math.min(...green),
    };
  });
}
