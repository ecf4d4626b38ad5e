import { execFileSync } from "node:child_process";
import { expect, test } from "vitest";
import { isPosix } from "../../../../tests/system.ts";
import { quoteShell } from "../../agent-docs/index.ts";
import { failureFrom } from "../failure.ts";
import { commandLine, flag, list, num } from "./params.ts";

test.each<[typeof list | typeof num | typeof flag, unknown, unknown]>([
  [list, "a, ,b,", ["a", "b"]],
  [list, [1, " a,b ", " "], ["a,b"]],
  [list, 3, []],
  [num, " 1e3 ", 1000],
  [num, "0x10", 16],
  [num, 0, 0],
  [num, "", undefined],
  [num, "3s", undefined],
  [num, "Infinity", undefined],
  [num, [1], undefined],
  [flag, "true", true],
  [flag, "yes", false],
  [flag, 1, false],
])("%o reads %j as %j", (read, value, expected) => {
  expect(read({ value }, "value")).toEqual(expected);
});

test.runIf(isPosix)("a shell takes a suggested command's values as they were sent", () => {
  const values = ["$5 $(echo run) `echo run`", 'a "b" \\$HOME', "it's"];
  const base = `printf '%s\\n' ${quoteShell(values[0]!)} ${quoteShell(values[1]!)}`;
  const line = commandLine(base, { id: values, note: "", count: 3 }, ["id", "note", "count"]);
  expect(execFileSync("sh", ["-c", line]).toString().trim().split("\n")).toEqual([
    ...values.slice(0, 2),
    ...values.flatMap((value) => ["--id", value]),
  ]);
});

test.each([
  ["Script is locked until the Brief is approved. Sign in.", "STAGE_LOCKED"],
  ["Narration is made from the Media stage on", "STAGE_LOCKED"],
  ["Sign in to Ostrel to use AI features.", "AUTH"],
  ["The service answered 401.", "AUTH"],
  ["Unauthorised", "AUTH"],
  ["No file at IMG_4015.mov", "FAILED"],
  ["No design in the brief, none designed in time", "FAILED"],
])("a tool's %j is %s", (message, code) => {
  expect(failureFrom(new Error(message))).toMatchObject({ code, message });
});
