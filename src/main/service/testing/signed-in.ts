import fs from "node:fs";
import os from "node:os";
import path from "node:path";
import { onTestFinished, vi } from "vitest";
import { startLocalService, type LocalService } from "../../../../local-service/index.ts";
import { Workspace } from "../../workspace/index.ts";
import { signIn } from "./sign-in.ts";

/** For one test: this process signed in at a local service of its own, and a workspace with the video "demo". */
export async function signedIn(): Promise<{ service: LocalService; workspace: Workspace; slug: string }> {
  const folder = fs.mkdtempSync(path.join(os.tmpdir(), "signed-in-"));
  const service = await startLocalService();
  vi.stubEnv("OSTREL_SERVICE_URL", service.url);
  await signIn(service, folder);
  service.requests.length = 0;

  const workspace = Workspace.init(path.join(folder, "workspace"));
  const { slug } = workspace.createVideo({ title: "Demo", description: "A demo." });
  onTestFinished(async () => {
    workspace.close();
    await service[Symbol.asyncDispose]();
    vi.unstubAllEnvs();
    fs.rmSync(folder, { recursive: true, force: true });
  });
  return { service, workspace, slug };
}
