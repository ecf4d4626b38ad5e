import { expect, test } from "vitest";
import { centred, LAYOUTS } from "./placing.ts";

test.each([
  ["a laptop", LAYOUTS.workspace, [0, 0, 1280, 800], [20, 20, 1240, 760]],
  ["a large screen", { width: 1280, height: 860 }, [0, 0, 2560, 1440], [640, 290, 1280, 860]],
  [
    "a second screen to the left, below a menu bar",
    LAYOUTS.welcome,
    [-1921, 25, 1921, 1055],
    [-1440, 233, 960, 640],
  ],
])("%s", (_name, wanted, [x, y, width, height], expected) => {
  const area = { x: x!, y: y!, width: width!, height: height! };
  expect(Object.values(centred(wanted, area))).toEqual(expected);
});
