import { memo, useEffect, useLayoutEffect, useMemo, type ReactNode } from "react";
import { hashSeed, splitmix32 } from "../../../src/shared/base/random.ts";

/**
 * A film is drawn in several windows, each with components of its own. So what is drawn at random with a module, or once
 * with a clip or a sequence, comes from a seed: it has the same place in every window, and in the preview. What is drawn at
 * random in each frame stays random.
 */

const { random } = Math;
let next = random;
// It stays the same function, as a component may keep it.
Math.random = () => next();

/** From `begin` to `end`, `Math.random` returns numbers that follow from the seed. Another `begin` goes on with them. */
export function seededNumbers(seed: string) {
  const seeded = splitmix32(hashSeed(seed));
  let outer = random;
  return {
    begin() {
      outer = next;
      next = seeded;
    },
    end: () => void (next = outer),
  };
}

/** A component that failed, or waits for something, has left its seed without an end. */
export const endSeeds = () => void (next = random);

interface SeededProps {
  seed: string;
  /** When it changes, the numbers go on: what comes with new props is then where a film has it. */
  content?: unknown;
  children: ReactNode;
}

/** Its children are first drawn, and have their first effects, with numbers that follow from the seed. */
export const Seeded = memo(function Seeded({ seed, content, children }: SeededProps) {
  const { begin, end } = useMemo(() => seededNumbers(seed), [seed]);
  return (
    <>
      <Between run={begin} content={content} />
      {children}
      <Between run={end} content={content} />
    </>
  );
});

/** Runs between its neighbours: React draws them in their order, and has their effects in it. */
const Between = memo(function Between({ run }: { run: () => void; content: unknown }) {
  run();
  useLayoutEffect(run);
  useEffect(run);
  return null;
});
