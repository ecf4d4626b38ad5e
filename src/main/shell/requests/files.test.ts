import fs from "node:fs";
import os from "node:os";
import path from "node:path";
import { expect, test } from "vitest";
import { Workspace } from "../../workspace/index.ts";
import type { Shell } from "../shell.ts";
import { fileRequests } from "./files.ts";

test("a text is written over the one that it was made from, and over no other", async () => {
  const workspace = Workspace.open(fs.mkdtempSync(path.join(os.tmpdir(), "ostrel-files-")));
  using _workspace = {
    [Symbol.dispose]() {
      workspace.close();
      fs.rmSync(workspace.root, { recursive: true });
    },
  };
  const requests = fileRequests({ workspaces: { requireWorkspace: () => workspace } } as unknown as Shell);
  const write = (text: string, base?: string) =>
    requests["files:write"]({ window: undefined } as never, "notes.txt", text, base);

  expect(await write("one", "gone")).toBeUndefined();
  expect(await write("two", "one")).toBeUndefined();
  expect(await write("three", "one")).toBe("two");
  expect(workspace.readText("notes.txt")).toBe("two");
  expect(await write("four")).toBeUndefined();
  expect(workspace.readText("notes.txt")).toBe("four");
});
