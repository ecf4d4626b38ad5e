import { expect, test } from "vitest";
import { hashString, stableJson } from "./hash.ts";

test("names stay the same from version to version", () => {
  expect(hashString("abc")).toBe("7aigazsdoab7");
  expect(hashString("")).toBe("ztntfp9zloz");
});

test("JSON text depends on the value alone", () => {
  const text = '{"a":null,"b":[1,{"c":"é\\n","d":1e-7}],"é":true}';
  expect(stableJson({ é: true, b: [1, { d: 1e-7, c: "é\n" }], gone: undefined, a: null })).toBe(text);
});
