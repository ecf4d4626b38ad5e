import { expect, test } from "vitest";
import type { StudioSnapshot } from "../../../../src/shared/studio-protocol.ts";
import { mergeStudioSnapshot } from "./snapshot.ts";

const module = (id: string, version = "1") => ({ id, version, code: "" });

test("an update changes what it carries, and nothing else", () => {
  const before = {
    ...{ video: "trip", manifest: { title: "Trip" }, manifestErrors: ["odd"], assetVersion: 3 },
    modules: [module("a"), module("b"), module("c")],
    processing: { kind: "compiling", message: "Updating preview…" },
  } as unknown as StudioSnapshot;
  const update = { modules: [module("a", "2")], removedModules: ["b"], manifestErrors: [] };
  const after = mergeStudioSnapshot(before, { video: "trip", diagnostics: [], ...update });
  expect(after).toEqual({
    ...before,
    ...{ diagnostics: [], manifestErrors: [] },
    modules: [module("c"), module("a", "2")],
  });
  expect(
    mergeStudioSnapshot(after, { video: "trip", diagnostics: [], processing: null }).processing,
  ).toBeNull();
});
