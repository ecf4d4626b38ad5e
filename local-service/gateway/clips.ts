import { REC709_NAMES } from "../../src/main/background/video-io/index.ts";
import { ffmpegOutput } from "../ffmpeg.ts";
import { drawPicture, sizeOf } from "./pictures.ts";
import type { InputFile } from "./wire.ts";

export interface ClipRequest {
  prompt?: string;
  aspectRatio?: string;
  resolution?: string;
  /** The first frame again, or the character that a motion clip moves. */
  image?: InputFile;
  frameImages?: { image: InputFile; frameType: "first_frame" | "last_frame" }[];
  inputReferences?: InputFile[];
}

/** Few, because every frame costs time and the clip only stands in. */
const FRAMES_PER_SECOND = 8;

/** Returns an MP4 that fades from its first frame to its last; where none was sent, the prompt is shown. */
export async function makeClip(asked: ClipRequest, seconds: number): Promise<Buffer> {
  const size = sizeOf(asked.resolution ?? asked.aspectRatio);
  const sent = (type: string) => asked.frameImages?.find(({ frameType }) => frameType === type)?.image;
  const picture = (file?: InputFile) => (file ? read(file) : drawPicture(asked.prompt ?? "", size));
  const first = await picture(sent("first_frame") ?? asked.image);
  const last = await picture(sent("last_frame"));
  await Promise.all((asked.inputReferences ?? []).map(read)); // A model would fail on one that is gone.

  const box = `${size.width}:${size.height}`;
  const fitted = `scale=${box}:force_original_aspect_ratio=increase:out_color_matrix=bt709:out_range=limited`;
  const held = (format: string) =>
    `${fitted},format=${format},crop=${box},setsar=1,loop=-1:1,setpts=N/${FRAMES_PER_SECOND}/TB`;
  const fade = `fade=in:st=${seconds / 4}:d=${seconds / 2}:alpha=1`;
  const graph = `[0]${held("yuv420p")}[first];[1]${held("yuva420p")},${fade}[last];[first][last]overlay,${REC709_NAMES}`;
  return ffmpegOutput(
    [
      ...["first", "last"].flatMap((name) => [
        "-f",
        "image2pipe",
        "-framerate",
        `${FRAMES_PER_SECOND}`,
        "-i",
        name,
      ]),
      ...["-filter_complex", graph, "-t", `${seconds}`, "-r", `${FRAMES_PER_SECOND}`],
      ...[
        "-c:v",
        "libx264",
        "-preset",
        "ultrafast",
        "-pix_fmt",
        "yuv420p",
        "-movflags",
        "+faststart",
        "clip.mp4",
      ],
    ],
    { first, last },
  );
}

async function read(file: InputFile): Promise<Uint8Array> {
  if (file.type === "file") return Buffer.from(file.data, "base64");
  const response = await fetch(file.url);
  if (!response.ok) throw new Error(`The input ${file.url} could not be read.`);
  return response.bytes();
}
