import { expect, test } from "vitest";
import { attachmentKind, formatBytes, imageMediaType, parseReference, sameReference } from "./attachments.ts";

test.each([
  ["photo.JPG", "image", "image/jpeg"],
  ["logo.svg", "svg", undefined],
  ["scan.heic", "file", undefined],
  ["clip.MOV", "video", undefined],
  ["song.flac", "audio", undefined],
  ["png", "file", undefined],
  ["clip.tar.gz", "file", undefined],
  ["a.constructor", "file", undefined],
])("%s is attached as %s", (path, kind, mediaType) => {
  expect([attachmentKind(path), imageMediaType(path)]).toEqual([kind, mediaType]);
});

test("sizes are short", () => {
  const sizes = [undefined, 0, 1023, 1024, 1536, 1024 * 1024 - 1, 1024 * 1024];
  expect(sizes.map(formatBytes)).toEqual(["", "0 B", "1023 B", "1 KB", "2 KB", "1024 KB", "1.0 MB"]);
});

test("only a whole mention is taken from a drop", () => {
  const scene = { kind: "scene", id: "s1", label: "Scene 01 · Start", video: "trip" } as const;
  expect(parseReference(JSON.stringify({ ...scene, path: "", detail: 3, more: true }))).toEqual(scene);
  for (const text of [
    "no",
    "null",
    '"text"',
    JSON.stringify({ ...scene, kind: "toString" }),
    '{"id":"s1"}',
  ]) {
    expect(parseReference(text), text).toBeNull();
  }
  expect(sameReference(scene, { ...scene, label: "Other" })).toBe(true);
  expect(sameReference(scene, { ...scene, video: undefined })).toBe(false);
});
