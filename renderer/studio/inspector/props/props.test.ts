import { expect, test } from "vitest";
import { fileKindFromName, fileKindOf } from "./file-kinds.ts";
import { convert, convertToKind, propKind, type JsonType, type PropKind } from "./kinds.ts";
import { addChild, duplicateIn, moveItem, removeIn, renameIn, setIn, type Props } from "./paths.ts";
import { stepOf } from "./prop-value.tsx";

test("changes keep the order of fields, and leave the old props as they are", () => {
  const item = { src: "a.png", n: 3, on: true, tags: ["x"], meta: { k: 1 }, none: null };
  const cases: [Props, (props: Props) => Props | null, Props | null][] = [
    [{ a: 1, b: 2, c: 3 }, (props) => renameIn(props, ["b"], "z"), { a: 1, z: 2, c: 3 }],
    [{ a: 1, b: 2 }, (props) => renameIn(props, ["b"], "a"), null],
    [{ a: 1, b: 2 }, (props) => renameIn(props, ["b"], ""), null],
    [{ a: { b: 2, c: 3 } }, (props) => renameIn(props, ["a", "b"], "toString"), { a: { toString: 2, c: 3 } }],
    [{ a: 1, b: 2 }, (props) => setIn(props, ["a"], 3), { a: 3, b: 2 }],
    [{ a: [1, 2, 3] }, (props) => removeIn(props, ["a", 1]), { a: [1, 3] }],
    [{ a: 1, b: 2 }, (props) => removeIn(props, ["a"]), { b: 2 }],
    [{ field: 1 }, (props) => addChild(props, []).props, { field: 1, field2: "" }],
    [{ a: [] }, (props) => addChild(props, ["a"]).props, { a: [""] }],
    [
      { a: [item] },
      (props) => addChild(props, ["a"]).props,
      { a: [item, { src: "", n: 0, on: false, tags: [], meta: { k: 0 }, none: null }] },
    ],
    [
      { title: "A", titleCopy: "B", x: 1 },
      (props) => duplicateIn(props, ["title"]),
      { title: "A", titleCopy2: "A", titleCopy: "B", x: 1 },
    ],
    [{ a: ["a", "b"] }, (props) => duplicateIn(props, ["a", 0]), { a: ["a", "a", "b"] }],
    [{ a: ["a", "b"] }, (props) => moveItem(props, ["a", 0], 1), { a: ["b", "a"] }],
    [{ a: ["a", "b"] }, (props) => moveItem(props, ["a", 1], 1), { a: ["a", "b"] }],
  ];
  for (const [props, change, expected] of cases) {
    const before = JSON.stringify(props);
    expect(JSON.stringify(change(props)), before).toBe(JSON.stringify(expected));
    expect(JSON.stringify(props)).toBe(before);
  }
});

test("a value says how it is edited, and its name does where it is empty", () => {
  const cases: [unknown, string, PropKind | undefined, PropKind][] = [
    ["", "logo", undefined, "image"],
    ["", "bgColor", undefined, "image"],
    ["", "clipTitle", undefined, "video"],
    ["", "title", undefined, "string"],
    ["", "title", "audio", "audio"],
    ["#ffcc00", "x", undefined, "color"],
    ["#ffcc0", "x", "color", "string"],
    ["intro.mp4", "x", "image", "video"],
    ["intro.mp4", "x", "media", "media"],
    ["intro.mp4", "x", "string", "string"],
    ["x".repeat(40), "x", undefined, "string"],
    ["x".repeat(41), "x", undefined, "text"],
    ["a\nb", "x", undefined, "text"],
    [3, "x", "text", "number"],
    [null, "x", undefined, "null"],
  ];
  for (const [value, name, hint, kind] of cases)
    expect(propKind(value, name, hint), `${value} ${hint}`).toBe(kind);

  for (const [text, kind] of [
    ["photo.jpeg.bak", null],
    ["clip.m", null],
    [" logo.SVG ", "image"],
  ] as const) {
    expect(fileKindOf(text), text).toBe(kind);
  }
  for (const [name, kind] of [
    ["backgroundMusic", "image"],
    ["soundtrack", "audio"],
    ["url", "media"],
    ["imageUrl", "image"],
    ["fileName", null],
  ] as const) {
    expect(fileKindFromName(name), name).toBe(kind);
  }
});

test("a value is kept as far as its new type can hold it", () => {
  const cases: [unknown, JsonType, unknown][] = [
    [[1, 2], "object", { 0: 1, 1: 2 }],
    [{ x: 1, y: 2 }, "array", [1, 2]],
    ["  TRUE ", "boolean", true],
    ["12px", "number", 0],
    ["", "number", 0],
    [" 1e3 ", "number", 1000],
    [true, "number", 1],
    [" ", "array", [" "]],
    [0, "array", [0]],
    [null, "array", []],
    [{ a: 1 }, "string", '{"a":1}'],
    [1.5, "string", "1.5"],
    [3, "object", {}],
  ];
  for (const [value, type, expected] of cases)
    expect(convert(value, type), `${value} ${type}`).toEqual(expected);

  const kinds: [unknown, PropKind, unknown][] = [
    ["hello", "color", "#000000"],
    ["intro.mp4", "image", ""],
    ["intro.mp4", "media", "intro.mp4"],
    [{ a: 1 }, "text", '{"a":1}'],
    [{ a: 1 }, "image", ""],
  ];
  for (const [value, kind, expected] of kinds) expect(convertToKind(value, kind), kind).toEqual(expected);
});

test("a number steps by its last decimal place", () => {
  expect([3, 2.5, 0.25, 0.123456, 1e21].map(stepOf)).toEqual([1, 0.1, 0.01, 0.001, 1]);
});
