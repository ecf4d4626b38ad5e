import { ownAddress } from "../../../../src/shared/addresses.ts";
import { originalMediaPath } from "../../../../src/shared/background.ts";
import type { FilePeaks } from "../../../../src/shared/media/file-peaks.ts";
import type { AudioLayer } from "../../../../src/shared/studio-protocol.ts";
import { api } from "../../../api.ts";

/** Bars of a waveform, from 0 to 1; null where nothing sounds. */
export type WaveformBars = (number | null)[];

const loads = new Map<string, Promise<FilePeaks | null>>();

/**
 * The peaks of a workspace's sound or video file, given by its address; null for one that is silent or can't be
 * read. A file is read once in the page's life, whoever asks, and by the process: its samples can fill gigabytes.
 */
export function loadFilePeaks(source: string): Promise<FilePeaks | null> {
  const known = loads.get(source);
  if (known) return known;
  const path = originalMediaPath(ownAddress(source));
  const load = path === null ? Promise.resolve(null) : api.files.peaks(path).catch(() => null);
  loads.set(source, load);
  return load;
}

/** The bars of a span of frames in which layers sound. `peaks` is looked up by a layer's `src`. */
export function nodeWaveform(
  layers: readonly AudioLayer[],
  peaks: ReadonlyMap<string, FilePeaks>,
  fps: number,
  durationInFrames: number,
  barCount: number,
): WaveformBars {
  if (barCount <= 0) return [];
  if (durationInFrames <= 0) return Array<null>(barCount).fill(null);
  const framesPerBar = durationInFrames / barCount;
  const sounding = layers.flatMap((layer) => {
    const file = peaks.get(layer.src);
    return file ? [{ layer, file }] : [];
  });
  return Array.from({ length: barCount }, (_, bar) => {
    const from = bar * framesPerBar;
    let power: number | null = null;
    for (const { layer, file } of sounding) {
      const level = layerLevel(layer, file, fps, from, from + framesPerBar);
      // Sounds add up by their power, not by their height.
      if (level !== null) power = (power ?? 0) + level ** 2;
    }
    return power === null ? null : Math.min(1, Math.sqrt(power));
  });
}

/** How loud a layer is between two frames; null where it doesn't sound. */
export function layerLevel(
  layer: AudioLayer,
  file: FilePeaks,
  fps: number,
  from: number,
  to: number,
): number | null {
  const start = Math.max(from, layer.startFrame);
  const end = Math.min(to, layer.startFrame + layer.durationInFrames);
  if (end <= start) return null;
  const mediaStart = layer.mediaStartSeconds ?? 0;
  const mediaEnd = Math.min(layer.mediaEndSeconds ?? file.durationSeconds, file.durationSeconds);
  const usable = mediaEnd - mediaStart;
  if (usable <= 0) return null;

  const since = (start - layer.startFrame) / fps;
  const length = (end - start) / fps;
  if (!layer.loop && since >= usable) return null;
  const volume = volumeBetween(
    layer.volume,
    Math.floor(start - layer.startFrame),
    Math.ceil(end - layer.startFrame),
  );
  const peak = (a: number, b: number) => peakBetween(file, mediaStart + a, mediaStart + b);
  if (!layer.loop) return volume * peak(since, Math.min(since + length, usable));
  if (length >= usable) return volume * peak(0, usable);
  const within = since % usable;
  const over = within + length - usable;
  if (over <= 0) return volume * peak(within, within + length);
  return volume * Math.max(peak(within, usable), peak(0, over));
}

/** The loudest peak between two times of the file, in seconds. */
function peakBetween({ peaks, durationSeconds }: FilePeaks, from: number, to: number): number {
  if (peaks.length === 0 || durationSeconds <= 0 || to <= from) return 0;
  const first = Math.max(0, Math.floor((from / durationSeconds) * peaks.length));
  const last = Math.min(
    peaks.length - 1,
    Math.max(first, Math.ceil((to / durationSeconds) * peaks.length) - 1),
  );
  return loudest(peaks, first, last + 1);
}

/** The loudest of a layer's volumes between two of its frames. One value holds for all of them. */
function volumeBetween(volume: readonly number[], from: number, to: number): number {
  if (volume.length <= 1) return volume[0] ?? 1;
  return loudest(volume, Math.max(0, from), Math.max(from + 1, to));
}

/** Timelines ask this thousands of times for one drawing, so it makes no list of its own. */
function loudest(levels: readonly number[], from: number, to: number): number {
  let level = 0;
  for (let index = from; index < Math.min(to, levels.length); index++)
    level = Math.max(level, levels[index]!);
  return level;
}
