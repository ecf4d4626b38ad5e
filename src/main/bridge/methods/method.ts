import type { AppWindow } from "../../../platform/contract.ts";
import type { Workspace } from "../../workspace/index.ts";
import type { ExportJobs } from "../export-jobs.ts";
import type { Installation } from "../installation.ts";

/** What the bridge has of the app. */
export interface BridgeHost {
  installation: Installation;
  jobs: ExportJobs;
  /** Opens the folder in a window unless one shows it. */
  workspaceForAgent(root: string): Promise<{ ws: Workspace; win: AppWindow }>;
}

export interface BridgeContext {
  host: BridgeHost;
  ws: Workspace;
  /** The window that shows the workspace. */
  win: AppWindow;
  /** The changes of one session are reviewed like those of one conversation. */
  session: string;
  progress(progress: BridgeProgress): void;
}

export interface BridgeProgress {
  message: string;
  done?: number;
  total?: number;
}

export interface BridgeResult {
  data: unknown;
  warnings?: string[];
  /** Suggested commands or steps. Agents run these lines as they stand, so every value in them is quoted. */
  next?: string[];
}

/** By the command's option names, without "--". Unchecked: read them with the readers of `params.ts`. */
export type Params = Record<string, unknown>;

/** Fails by throwing an `AgentFailure`. */
export type Method = (context: BridgeContext, params: Params) => BridgeResult | Promise<BridgeResult>;
