export interface SpringConfig {
  /** Slows the motion down. 10 by default. */
  damping?: number | undefined;
  /** Pulls towards the target. 100 by default. */
  stiffness?: number | undefined;
  /** 1 by default. */
  mass?: number | undefined;
  /** Stops at the target in place of swinging past it. */
  overshootClamping?: boolean | undefined;
}

export interface SpringOptions {
  frame: number;
  fps: number;
  config?: SpringConfig | undefined;
  /** 0 by default. */
  from?: number | undefined;
  /** 1 by default. */
  to?: number | undefined;
  /** Cuts the motion off at this frame and lands on the target. It doesn't stretch the motion. */
  durationInFrames?: number | undefined;
}

/** A motion that has been stepped through so far. Each step needs the one before, so they are kept. */
interface Motion {
  positions: number[];
  velocity: number;
}

const motions = new Map<string, Motion>();
const MOST_MOTIONS = 500;
const MOST_STEPS = 1000;

/** The position of a damped spring at a frame: `spring({ frame, fps })` moves from 0 to 1. */
export function spring({
  frame,
  fps,
  config = {},
  from = 0,
  to = 1,
  durationInFrames,
}: SpringOptions): number {
  if (durationInFrames !== undefined && frame >= durationInFrames) return to;
  const step = Math.max(0, Math.floor(frame));
  if (step === Infinity) return to;
  if (!(step > 0)) return from;

  const { damping = 10, stiffness = 100, mass = 1, overshootClamping = false } = config;
  const key = `${fps}|${damping}|${stiffness}|${mass}|${overshootClamping}|${from}|${to}`;
  let motion = motions.get(key);
  if (!motion) {
    if (motions.size >= MOST_MOTIONS) motions.clear();
    motions.set(key, (motion = { positions: [from], velocity: 0 }));
  }

  const { positions } = motion;
  const steps = stepsPerFrame(fps, damping / mass, stiffness / mass);
  const dt = 1 / fps / steps;
  while (positions.length <= step) {
    let position = positions.at(-1)!;
    for (let done = 0; done < steps; done++) {
      motion.velocity += ((-stiffness * (position - to) - damping * motion.velocity) / mass) * dt;
      position += motion.velocity * dt;
    }
    const beyond = from < to ? position > to : position < to;
    positions.push(overshootClamping && beyond ? to : position);
  }
  return positions[step]!;
}

/** One, unless so long a step would throw the spring further out each time: strong damping, few frames a second. */
function stepsPerFrame(fps: number, drag: number, pull: number): number {
  const isStable = pull / fps ** 2 + (2 * drag) / fps < 4;
  return isStable ? 1 : Math.min(MOST_STEPS, Math.ceil((drag + Math.sqrt(pull)) / fps) || 1);
}
