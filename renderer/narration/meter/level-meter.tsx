/*
 * Turns a microphone stream into one shared loudness reading and draws it as a meter, a verdict
 * and a running waveform. The hook hands blocks of samples to a `LevelReading` on display frames,
 * and that store smooths them and keeps the recent past. Views receive the store as `levels` and
 * subscribe to it themselves, so the component that calls the hook needn't render with every
 * measurement. Marks, level and ideal band on the meter share the scale of `pct`.
 */
import { CircleAlert, CircleCheck, Ear, TriangleAlert } from "lucide-react";
import { useEffect, useState } from "react";
import { classes, monoClass, Tooltip } from "../../shell/kit/index.ts";
import { useSelected, useStore } from "../../store.ts";
import { percent } from "../layout.tsx";
import {
  HISTORY,
  IDEAL_HIGH,
  IDEAL_LOW,
  LevelReading,
  levelStatus,
  METER_FLOOR,
  meterPosition,
  SILENCE_DB,
} from "./levels.ts";

/**
 * At 48 kHz this spans about 43 ms, more than the 33 ms between measurements at 60 frames a
 * second, so a short peak doesn't fall between two blocks.
 */
const WINDOW_SAMPLES = 2048;
const TICKS = [-36, -30, -24, -18, -12, -6, 0];

/** Measures a stream. The reading changes thirty times a second, so each view subscribes to it by itself. */
export function useLevelMeter(stream: MediaStream | undefined): LevelReading {
  // Kept when the stream changes, so the views hold on to one store while `begin` starts smoothing
  // and history afresh.
  const [levels] = useState(() => new LevelReading());
  useEffect(() => {
    // A media stream source can't be made from a stream without an audio track.
    if (!stream?.getAudioTracks().length) return;
    const context = new AudioContext();
    const source = context.createMediaStreamSource(stream);
    const analyser = new AnalyserNode(context, { fftSize: WINDOW_SAMPLES });
    // The analyser isn't connected to the destination, so the microphone isn't heard through the
    // speakers.
    source.connect(analyser);
    const samples = new Float32Array(WINDOW_SAMPLES);
    // `performance.now()` counts from the same origin as the frame times passed to `measure`.
    const measure = levels.begin(() => {
      analyser.getFloatTimeDomainData(samples);
      return samples;
    }, performance.now());
    let frame = requestAnimationFrame(function next(now) {
      measure(now);
      // Stored anew each time, so that the cleanup cancels the frame that is still pending.
      frame = requestAnimationFrame(next);
    });
    return () => {
      cancelAnimationFrame(frame);
      source.disconnect();
      void context.close();
    };
  }, [stream, levels]);
  return levels;
}

interface Metered {
  levels: LevelReading;
}

/**
 * -18 dB gives 50%, -6 dB about 83%, and anything below -36 dB stays at 0%.
 */
const pct = (db: number) => percent(meterPosition(db));
const IDEAL_BAND = {
  left: pct(IDEAL_LOW),
  width: percent(meterPosition(IDEAL_HIGH) - meterPosition(IDEAL_LOW)),
};
/**
 * The green from 50% to 83% matches the ideal band and has to move with its limits.
 */
const TRACK_COLOURS =
  "linear-gradient(to right, var(--faint), var(--success) 50%, var(--success) 83%, var(--warning) 90%, var(--danger))";

export function LevelMeter({ levels, compact = false }: Metered & { compact?: boolean }) {
  const { level, speech } = useStore(levels);
  return (
    <div
      role="meter"
      aria-label="Microphone level"
      aria-valuemin={METER_FLOOR}
      aria-valuemax={0}
      aria-valuenow={Math.round(level)}
    >
      {!compact && (
        <div className="relative text-center text-2xs text-success-ink" style={IDEAL_BAND}>
          Ideal range
        </div>
      )}
      <div className="relative h-4 contain-layout">
        <div
          className="absolute inset-y-0 rounded-xs border border-success/50 bg-success-soft"
          style={IDEAL_BAND}
        />
        <div className="absolute inset-x-0 inset-y-1 overflow-hidden rounded-full bg-press">
          {/* The colours span the whole track, and the level uncovers them. */}
          <div
            className="h-full transition-[clip-path] duration-75"
            style={{
              background: TRACK_COLOURS,
              clipPath: `inset(0 ${percent(1 - meterPosition(level))} 0 0)`,
            }}
          />
        </div>
        {speech !== undefined && (
          <div
            className="absolute inset-y-0 -ml-px w-0.5 rounded-full bg-ink transition-[left] duration-150"
            style={{ left: pct(speech) }}
          />
        )}
      </div>
      {!compact && SCALE}
    </div>
  );
}

const SCALE = (
  <div className={classes("relative h-4 text-2xs whitespace-nowrap text-faint", monoClass)}>
    {TICKS.map((tick) => (
      <span
        key={tick}
        className={classes("absolute", tick ? "-translate-x-1/2" : "-translate-x-full")}
        style={{ left: pct(tick) }}
      >
        {tick || "0 dBFS"}
      </span>
    ))}
  </div>
);

const TONES = {
  good: { Icon: CircleCheck, card: "bg-success-soft", ink: "text-success-ink" },
  warn: { Icon: CircleAlert, card: "bg-warning-soft", ink: "text-warning-ink" },
  bad: { Icon: TriangleAlert, card: "bg-danger-soft", ink: "text-danger-ink" },
  idle: { Icon: Ear, card: "bg-hover", ink: "text-muted" },
};

export function LevelStatusCard({ levels }: Metered) {
  // `levelStatus` returns the same object for the same verdict, so the selection changes only when
  // the verdict does.
  const { tone, label, hint } = useSelected(levels, levelStatus);
  const { Icon, card, ink } = TONES[tone];
  return (
    // Its height is fixed: the text below mustn't move while it is being read.
    <div role="status" className={classes("flex h-10 items-center gap-2 rounded-md px-3", card)}>
      <Icon size={16} className={classes("shrink-0", ink)} />
      <span className={classes("shrink-0 text-sm font-medium", ink)}>{label}</span>
      <span className="line-clamp-2 text-xs text-muted">{hint}</span>
    </div>
  );
}

export function LevelStatusLabel({ levels }: Metered) {
  const { tone, label, hint } = useSelected(levels, levelStatus);
  return (
    <Tooltip content={hint} side="bottom">
      <span className={classes("w-20 shrink-0 text-xs font-medium", TONES[tone].ink)}>{label}</span>
    </Tooltip>
  );
}

/**
 * The floor of -54 dB leaves quiet speech visible: -27 dB fills half the height. Below -50 dB a
 * bar shrinks to a dot of 6%.
 */
const barHeight = (db: number) => (db < SILENCE_DB - 10 ? 0.06 : Math.max(0.08, meterPosition(db, -54)));

/** The last seconds, newest at the left. It fills its container. */
export function LiveWaveform({ levels, active }: Metered & { active: boolean }) {
  // This array is replaced only when a value is appended, which is less often than the level
  // changes.
  const history = useSelected(levels, (reading) => reading.history);
  return (
    <span aria-hidden className="flex size-full items-center justify-between contain-strict">
      {history.toReversed().map((db, age) => (
        <span
          key={age}
          className={classes("w-0.5 rounded-full", active ? "bg-accent" : "bg-faint")}
          style={{ height: percent(barHeight(db)), opacity: active ? 1 - (age / HISTORY) * 0.75 : 0.6 }}
        />
      ))}
    </span>
  );
}
