import fs from "node:fs";
import os from "node:os";
import path from "node:path";
import { expect, test } from "vitest";
import { Workspace } from "../../workspace/index.ts";
import type { Shell } from "../shell.ts";
import { videoRequests } from "./videos.ts";

test("a save counts although another program is half-way through a write right after it", async () => {
  using folder = fs.mkdtempDisposableSync(path.join(os.tmpdir(), "ostrel-videos-"));
  const workspace = Workspace.open(folder.path);
  workspace.createVideo({ title: "Demo", description: "Shows it" });
  const requests = videoRequests({ workspaces: { requireWorkspace: () => workspace } } as unknown as Shell);
  const request = { window: undefined } as never;
  const file = path.join(folder.path, "videos/demo/storyboard.json");
  workspace.userSaves.subscribe(() => fs.writeFileSync(file, "{ half"));

  const base = { scenes: [] };
  const board = {
    scenes: [
      {
        id: "a",
        title: "A leaf",
        sectionIds: [],
        keyPoint: "",
        visual: "",
        onScreenText: "",
        components: [],
      },
    ],
  };
  const saved = await requests["videos:saveStoryboard"](request, "demo", board, base);
  expect(saved).toEqual({ written: true, stored: board });
  workspace.close();
});
