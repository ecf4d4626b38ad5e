import fs from "node:fs";
import path from "node:path";
import { expect, test } from "vitest";
import { tone, wav } from "../../../../local-service/speech/speak.ts";
import { signedIn } from "../../service/testing/signed-in.ts";
import { Workspace } from "../../workspace/index.ts";
import type { Shell } from "../shell.ts";
import { voiceRequests } from "./voice.ts";

test("a recording becomes the script, and that can be brought back, also when its workspace is closed meanwhile", async () => {
  const { service, workspace, slug } = await signedIn();
  const requests = voiceRequests({ workspaces: { requireWorkspace: () => workspace } } as unknown as Shell);
  const sections = [{ id: "own", speakerId: "", text: "By hand." }];
  workspace.saveScript(slug, { title: "Demo", speakers: [], sections });
  fs.writeFileSync(path.join(workspace.root, "assets/me.wav"), wav(tone(300, 1)));
  service.script("POST /api/v1/elevenlabs/v1/speech-to-text", () => {
    workspace.close();
    return Response.json({ words: [{ text: "Hi", type: "word", start: 0, end: 1 }] });
  });
  await requests["voice:transcribeRecording"]({ window: undefined } as never, slug, "assets/me.wav");
  expect(workspace.getScript(slug).sections).toMatchObject([{ text: "Hi" }]);
  const reopened = Workspace.open(workspace.root);
  expect(reopened.db.mayReturn("By hand.")).toBe(true);
  reopened.close();
});
