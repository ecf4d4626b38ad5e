import fs from "node:fs";
import os from "node:os";
import path from "node:path";
import { STAGE_IDS, type StageId } from "../../../shared/workspace/workflow.ts";
import { Workspace } from "../../workspace/index.ts";

/** A temporary workspace with the video "demo", whose stages before `stage` are approved. */
export function demoWorkspace(stage: StageId = "brief") {
  const workspace = Workspace.open(fs.mkdtempSync(path.join(os.tmpdir(), "ostrel-assistant-")));
  workspace.createVideo({ title: "Demo", description: "Shows it" });
  for (const earlier of STAGE_IDS.slice(0, STAGE_IDS.indexOf(stage))) workspace.db.approve("demo", earlier);
  const file = (rel: string) => path.join(workspace.root, rel);
  return Object.assign(workspace, {
    file,
    has: (rel: string) => fs.existsSync(file(rel)),
    /** Writes as another program would: what goes through an open file doesn't count as the app's own write. */
    put(rel: string, content: string | Uint8Array) {
      fs.mkdirSync(path.dirname(file(rel)), { recursive: true });
      const opened = fs.openSync(file(rel), "w");
      fs.writeFileSync(opened, content);
      fs.closeSync(opened);
    },
    [Symbol.dispose]() {
      workspace.close();
      fs.rmSync(workspace.root, { recursive: true });
    },
  });
}

export type DemoWorkspace = ReturnType<typeof demoWorkspace>;

/** Bytes that aren't valid UTF-8, and hold no zero. */
export const LATIN_1 = Buffer.from("caf\xe9\n", "latin1");
