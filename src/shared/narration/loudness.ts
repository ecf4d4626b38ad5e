/** What ffmpeg's loudnorm filter measured. Values are numbers as text, the way it printed them. */
export interface LoudnessMeasurement {
  /** Integrated loudness in LUFS. */
  input_i: string;
  /** True peak in dBTP. */
  input_tp: string;
  input_lra: string;
  input_thresh: string;
  target_offset: string;
}

const FIELDS = ["input_i", "input_tp", "input_lra", "input_thresh", "target_offset"] as const;

/** Reads the last measurement from what ffmpeg wrote to its error stream. */
export function parseLoudnorm(errorText: string): LoudnessMeasurement {
  const block = errorText.slice(errorText.lastIndexOf("{"), errorText.lastIndexOf("}") + 1);
  const measured = block.startsWith("{") ? (JSON.parse(block) as Partial<LoudnessMeasurement>) : {};
  if (!FIELDS.every((field) => measured[field])) {
    throw new Error("Couldn't measure the loudness of this recording.");
  }
  return measured as LoudnessMeasurement;
}

/** LUFS; null for silence. */
export const loudnessOf = (measurement: LoudnessMeasurement) => usableLevel(measurement.input_i);

/** dBTP; null for silence. */
export const truePeakOf = (measurement: LoudnessMeasurement) => usableLevel(measurement.input_tp);

function usableLevel(text: string): number | null {
  const level = Number(text);
  return Number.isFinite(level) && level > -70 ? level : null;
}
