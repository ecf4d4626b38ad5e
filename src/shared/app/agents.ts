import type { StageId } from "../workspace/workflow.ts";

export interface AgentDocsStatus {
  enabled: boolean;
  stale: boolean;
  /** As the workspace's stamp has it; null without one. */
  version: unknown;
}

/** Whether the `ostrel` command can be typed in a terminal. */
export interface TerminalInstall {
  installed: boolean;
  location: string;
  onPath: boolean;
  /** A shell line that adds the folder to the search path, where it is missing there. */
  pathHint: string | null;
}

export interface AgentAccessStatus {
  /** Null without an open workspace. */
  workspace: AgentDocsStatus | null;
  /** The command's launcher, or null when this build has none. */
  cli: string | null;
  terminal: TerminalInstall;
}

export interface AgentSetupResult {
  written: string[];
  unchanged: string[];
  skipped: { path: string; reason: string }[];
}

/** An outside agent asks the user to approve a stage. */
export interface ApprovalRequest {
  video: string;
  stage: StageId;
  summary: string;
}
