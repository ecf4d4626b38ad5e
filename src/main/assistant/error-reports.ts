/** Reports of failed turns: always saved as a file, and posted too where an address is configured. */
import fs from "node:fs";
import path from "node:path";
import type { App } from "../../platform/contract.ts";
import { isModelTier } from "../../shared/app/settings.ts";
import type { ErrorReport } from "../../shared/assistant/chat.ts";
import { TIER_MODELS } from "../../shared/assistant/model-tiers.ts";
import { isFolderName, workflowStatus, type Workspace } from "../workspace/index.ts";
import { orNull } from "./texts.ts";

const POST_TIMEOUT_MS = 15_000;

type ReportingApp = Pick<App, "version" | "path">;

const reportsFolder = (app: ReportingApp) => path.join(app.path("userData"), "error-reports");

export const isReportFile = (app: ReportingApp, file: string): boolean =>
  path.dirname(path.resolve(file)) === reportsFolder(app);

/** What can't be read is null, so that there is always a report. */
function buildErrorBundle(app: ReportingApp, workspace: Workspace, report: ErrorReport) {
  const { tier, conversationId, video: slug } = report;
  return {
    report,
    model: isModelTier(tier) ? TIER_MODELS[tier] : null,
    app: {
      version: app.version,
      platform: process.platform,
      arch: process.arch,
      shell: `Node ${process.versions.node}`,
    },
    conversation: conversationId ? orNull(() => workspace.db.loadMessages(conversationId)) : null,
    video: slug ? videoFacts(workspace, slug) : null,
  };
}

const videoFacts = (workspace: Workspace, slug: string) => ({
  summary: orNull(() => workspace.summarise(slug)),
  workflow: orNull(() => workflowStatus(workspace, slug)),
  brief: orNull(() => {
    const { title, details } = workspace.getBrief(slug);
    return { title, details };
  }),
  script: orNull(() => workspace.getScript(slug)),
  storyboard: orNull(() =>
    workspace
      .getStoryboard(slug)
      .scenes.map(({ id, title, sources, components }) => ({ id, title, sources, components })),
  ),
});

export async function submitErrorReport(
  app: ReportingApp,
  workspace: Workspace,
  report: ErrorReport,
): Promise<{ file: string; sent: boolean }> {
  if (!isFolderName(report.reference)) throw new Error("A report's reference must be a plain file name.");
  const bundle = buildErrorBundle(app, workspace, report);
  const file = path.join(reportsFolder(app), `${report.reference}.json`);
  await fs.promises.mkdir(reportsFolder(app), { recursive: true });
  await fs.promises.writeFile(file, JSON.stringify(bundle, null, 2));
  const url = process.env.OSTREL_ERROR_REPORT_URL;
  return { file, sent: url ? await post(url, bundle) : false };
}

/** Not through the service's client: the account's key is none of this address's business. */
async function post(url: string, bundle: object): Promise<boolean> {
  try {
    const response = await fetch(url, {
      method: "POST",
      headers: { "content-type": "application/json" },
      body: JSON.stringify(bundle),
      signal: AbortSignal.timeout(POST_TIMEOUT_MS),
    });
    await response.body?.cancel();
    return response.ok;
  } catch {
    return false;
  }
}
