import { expect, test } from "vitest";
import { assetKind, slugify } from "./files.ts";

test.each([
  ["Hello, World!", "hello-world"],
  ["Café Déjà Vu", "cafe-deja-vu"],
  ["日本語のタイトル", "video"],
  ["My_big  video", "my-big-video"],
  ["- Intro -", "-intro-"],
  ["A".repeat(60), "a".repeat(48)],
])("the title %j gets the folder %j", (title, slug) => {
  expect(slugify(title)).toBe(slug);
});

test.each([
  ["Take 1.MP3", "audio"],
  ["assets/images/a.b.Webp", "image"],
  ["C:\\clips\\clip.mov", "video"],
  ["notes.v2/readme", "other"],
  [".png", "other"],
])("%j is of kind %j", (name, kind) => {
  expect(assetKind(name)).toBe(kind);
});
