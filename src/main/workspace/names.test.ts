import { expect, test } from "vitest";
import { isNamedIn } from "./names.ts";

const TIMELINE = "videos/a/video.json";
const CARD = "components/Card.tsx";

test.each<[file: string, text: string, path: string, isUsed: boolean]>([
  [TIMELINE, '"../../components/Card.tsx"', CARD, true],
  [TIMELINE, '"../../components/Card (2).tsx"', "components/Card (2).tsx", true],
  [TIMELINE, '"../../components/CardRow.tsx"', CARD, false],
  ["components/Row.tsx", 'import Card from "./Card"', CARD, true],
  ["components/ui/Row.tsx", 'import { Card } from "../Card.tsx"', CARD, true],
  ["components/ui/Row.tsx", 'import { Card } from "./Card"', CARD, false],
  ["components/Row.tsx", 'import "./Card.module.css"', CARD, false],
  ["components/Row.tsx", "A Card", CARD, false],
  ["videos/a/storyboard.json", CARD, CARD, false],
  ["videos/a/storyboard.json", '"assets/references/a/logo.png"', "assets/references/a/logo.png", false],
  [TIMELINE, '"assets/references/a/logo.png"', "assets/references/a/logo.png", true],
  [TIMELINE, '"assets/photo (1).png"', "assets/photo (1).png", true],
  [TIMELINE, '"assets/the%20sea%20%232.png"', "assets/the sea #2.png", true],
  ["components/Row.css", "url( ../assets/logo.png )", "assets/logo.png", true],
  [CARD, "`${folder}/logo.png?v=2`", "assets/logo.png", true],
  [CARD, 'folder + "/logo.png"', "assets/logo.png", true],
  [CARD, 'staticFile("images/logo.png")', "assets/images/logo.png", true],
  [CARD, '"assets/old/logo.png"', "assets/logo.png", false],
  [CARD, '"assets/my-logo.png"', "assets/logo.png", false],
])("%s with %s uses %s: %s", (file, text, path, isUsed) => {
  expect(isNamedIn([file, text], path)).toBe(isUsed);
});
