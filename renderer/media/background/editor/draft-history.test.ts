import { expect, test } from "vitest";
import { DraftHistory } from "./draft-history.ts";

/** A number sets that blur, with "~" as a drag does; "+n" lets n milliseconds pass. */
function after(steps: string): string {
  let now = 0;
  const history = new DraftHistory({ mode: "blur", blur: 0 }, () => now);
  for (const step of steps.split(" ")) {
    const blur = Number.parseInt(step);
    if (step === "undo" || step === "redo") history[step]();
    else if (step.startsWith("+")) now += blur;
    else history.change((draft) => ({ ...draft, blur }), { coalesce: step.endsWith("~") });
  }
  const { past, present, future } = history.state;
  return [...past.map(({ blur }) => blur), `[${present.blur}]`, ...future.map(({ blur }) => blur)].join(" ");
}

test.each([
  ["a long drag is one step", "1~ +400 2~ +400 3~ +449 4~", "0 [4]"],
  ["a rest ends the step", "1~ +450 2~", "0 1 [2]"],
  ["a drag doesn't join a choice, nor a choice a drag", "1 2~ 3", "0 1 2 [3]"],
  ["a choice that changes nothing is a step", "0", "0 [0]"],
  ["undo stops at the start", "1 2 undo undo undo", "[0] 1 2"],
  ["redo stops at the end", "1 2 undo undo redo redo redo", "0 1 [2]"],
  ["a change drops what was undone", "1 2 undo 3", "0 1 [3]"],
  ["nothing joins across an undo", "1 2~ undo 3~", "0 1 [3]"],
  ["nothing joins across a redo", "1~ undo redo 2~", "0 1 [2]"],
])("%s", (_name, steps, states) => expect(after(steps)).toBe(states));

test("undo goes back a hundred steps at most", () => {
  const changes = Array.from({ length: 101 }, (_, index) => index + 1);
  expect(after([...changes, ...changes.map(() => "undo")].join(" "))).toMatch(/^\[1\] 2 /);
});
