import { expect, test } from "vitest";
import { decode, encode } from "./codec.ts";

class Take {
  readonly slug = "intro";
  get label() {
    return "not sent";
  }
  toJSON() {
    return "not asked";
  }
}

test("values arrive as structured clones", () => {
  const value = {
    settings: { serviceUrl: undefined, theme: "dark" },
    list: [undefined, null, -0, 0, NaN, -Infinity, 9007199254740993n, "\ud800 ✂"],
    when: new Date(1e12),
    never: new Date(NaN),
    map: new Map<unknown, unknown>([[{ a: 1 }, new Set([undefined])]]),
    "~": { "~": ["undefined"] },
    samples: new Float32Array([1.5, -2]),
    middle: new Uint8Array([9, 1, 2, 9]).subarray(1, 3),
    empty: new Uint8Array(),
    big: new BigInt64Array([-1n]),
    raw: new Uint8Array([7]).buffer,
  };
  expect(decode(encode(value))).toStrictEqual(structuredClone(value));
  expect(decode(encode(undefined))).toBe(undefined);
  expect(decode(encode(new Take()))).toEqual({ slug: "intro" });
  expect(decode(encode(new RangeError("Too long.")))).toEqual(new Error("Too long."));
});

test("a message may come in parts", () => {
  const value = { text: "some words", bytes: new Uint8Array([1, 2, 3, 4, 5]), more: new Uint16Array([6, 7]) };
  const message = encode(value);
  for (const size of [1, 3, 8, 50]) {
    const parts: Uint8Array[] = [];
    for (let at = 0; at < message.length; at += size) parts.push(message.subarray(at, at + size));
    expect(decode(parts)).toStrictEqual(value);
  }
});

test("a copy shares nothing with the message, and no key changes an object's kind", () => {
  const message = Buffer.concat([
    Buffer.from("x"),
    encode({ bytes: Buffer.from("abc"), list: [1] }),
  ]).subarray(1);
  const { bytes } = decode(message) as { bytes: Uint8Array };
  expect(bytes).toStrictEqual(new Uint8Array([97, 98, 99]));
  expect(bytes.buffer.byteLength).toBe(3);
  const tricky = decode(encode(JSON.parse('{"__proto__": {"admin": null}, "x": {}}'))) as { admin?: unknown };
  expect(tricky.admin).toBe(undefined);
  expect(Object.keys(tricky)).toEqual(["__proto__", "x"]);
});

test.each([
  [{ done: () => {} }, "A function can't be sent between a page and the process."],
  [[Promise.resolve()], "A Promise can't be sent between a page and the process."],
  [new Blob(["x"]), "A Blob can't be sent between a page and the process."],
])("%o is refused with a sentence", (value, message) => {
  expect(() => encode(value)).toThrow(message);
});

test("a value that contains itself is refused", () => {
  const value: { self?: unknown } = {};
  value.self = value;
  expect(() => encode(value)).toThrow("A value that contains itself can't be sent.");
});
