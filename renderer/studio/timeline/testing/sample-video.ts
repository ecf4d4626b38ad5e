import type { Clip, Track, VideoManifest } from "../../../../src/shared/schema/browser.ts";
import type { NodePreview } from "../../../../src/shared/studio-protocol.ts";
import type { FilePeaks } from "../../../../src/shared/media/file-peaks.ts";

const FPS = 30;

const clip = (id: string, seconds: number, gapSeconds = 0, title = id): Clip => ({
  id,
  title,
  type: "component",
  component: `../../components/${id}.tsx`,
  durationInFrames: seconds * FPS,
  gapBeforeFrames: gapSeconds * FPS,
});

const video = (tracks: Track[]): VideoManifest => ({
  schemaVersion: 4,
  slug: "harbour",
  title: "Harbour at dawn",
  fps: FPS,
  formats: [{ id: "16x9", aspectRatio: "16:9", width: 1920, height: 1080 }],
  assetsRoot: ".",
  tracks,
});

/** 40 seconds of narration, footage, titles and a scene. */
export const shortVideo = video([
  {
    id: "narration",
    title: "Narration",
    description: "Main narration, one take a section",
    clips: [
      clip("voice-1", 9, 1, "Opening line"),
      clip("voice-2", 12, 2, "The fishermen"),
      clip("voice-3", 8, 4),
    ],
  },
  {
    id: "footage",
    title: "Footage",
    clips: [
      clip("boats", 10, 0, "Boats leaving"),
      {
        id: "market",
        title: "Fish market",
        type: "scene",
        durationInFrames: 12 * FPS,
        gapBeforeFrames: 0,
        tracks: [
          { id: "footage", title: "Stalls", clips: [clip("stalls", 7), clip("ice", 5, 1)] },
          { id: "captions", title: "Captions", clips: [clip("price", 3, 2)] },
        ],
      },
      clip("nets", 8, 0, "Mending nets"),
      clip("gulls", 6, 4, "Gulls"),
    ],
  },
  { id: "titles", title: "Titles", clips: [clip("title", 4, 1, "Title card"), clip("credits", 5, 28)] },
]);

/** An hour with 200 clips on five tracks; two of the tracks only sound. */
export const longVideo = video(
  ["Music", "Narration", "Footage", "B-roll", "Titles"].map((title, track) => ({
    id: title.toLowerCase(),
    title,
    clips: Array.from({ length: 40 }, (_, index) => {
      const seconds = 30 + ((index * 37 + track * 11) % 50);
      return clip(
        `${title.toLowerCase()}-${index + 1}`,
        seconds,
        index === 0 ? 0 : 90 - seconds,
        `${title} ${index + 1}`,
      );
    }),
  })),
);

const SOUNDS = /^(voice|music|narration)/;
const SAMPLES = 48;

/** Pictures and sounds as the process would sample them. Must run in a page. */
export function previewOf(clip: Clip): NodePreview {
  const { id, durationInFrames } = clip;
  const isSound = SOUNDS.test(id);
  const step = Math.max(1, FPS / 2, Math.ceil(durationInFrames / SAMPLES));
  const frames = Array.from({ length: Math.ceil(durationInFrames / step) }, (_, index) => index * step);
  const isStill = /^(title|credits|price)/.test(id);
  return {
    video: "harbour",
    clipId: id,
    key: id,
    fps: FPS,
    durationInFrames,
    aspect: 16 / 9,
    visual: isSound ? "none" : isStill ? "static" : "moving",
    frames: isSound ? [] : (isStill ? [0] : frames).map((frame) => ({ frame, url: picture(id, frame) })),
    audio:
      isSound || /^(market|footage|b-roll)/.test(id)
        ? [
            {
              src: `assets/${id}.wav`,
              startFrame: 0,
              durationInFrames,
              loop: false,
              volume: [isSound ? 1 : 0.6],
            },
          ]
        : [],
  };
}

const hash = (text: string) => [...text].reduce((sum, char) => (sum * 31 + char.charCodeAt(0)) % 100_003, 7);

let canvas: OffscreenCanvas | HTMLCanvasElement;
/** A sun over the sea that rises with the clip. */
function picture(id: string, frame: number): string {
  const [width, height] = [128, 72];
  canvas ??= Object.assign(document.createElement("canvas"), { width, height });
  const draw = (canvas as HTMLCanvasElement).getContext("2d")!;
  const hue = hash(id) % 360;
  const sky = draw.createLinearGradient(0, 0, 0, height);
  sky.addColorStop(0, `hsl(${hue} 45% 28%)`);
  sky.addColorStop(0.62, `hsl(${hue + 30} 60% 62%)`);
  sky.addColorStop(0.63, `hsl(${hue + 10} 40% 22%)`);
  sky.addColorStop(1, `hsl(${hue} 50% 12%)`);
  draw.fillStyle = sky;
  draw.fillRect(0, 0, width, height);
  draw.fillStyle = `hsl(${hue + 60} 90% 82%)`;
  draw.beginPath();
  draw.arc(20 + ((frame / 6) % 90), 38 - 20 * Math.sin(frame / 200), 9, 0, 7);
  draw.fill();
  return (canvas as HTMLCanvasElement).toDataURL("image/jpeg", 0.7);
}

/** Words with pauses between them. */
export function peaksOf(clip: Clip): FilePeaks {
  const seed = hash(clip.id);
  const peaks = Array.from({ length: 2048 }, (_, index) => {
    const word = Math.max(0, Math.sin(index / 9 + seed) + 0.35 * Math.sin(index / 31));
    return Math.round(1000 * Math.min(1, word * (0.5 + 0.5 * Math.abs(Math.sin(index * 1.7 + seed))))) / 1000;
  });
  return { peaks, durationSeconds: clip.durationInFrames / FPS };
}
