import type { AccountStatus } from "../../src/shared/app/account.ts";
import { FORMAT_PRESETS, toFormat } from "../../src/shared/formats.ts";
import type { UpdateStatus } from "../../src/shared/app/updates.ts";
import type { VideoSummary } from "../../src/shared/workspace/videos.ts";
import { STAGE_IDS, type StageCheck, type WorkflowStatus } from "../../src/shared/workspace/workflow.ts";
import type { WorkspaceInfo } from "../../src/shared/workspace/files.ts";

export const account = (patch: Partial<AccountStatus> = {}): AccountStatus => ({
  signedIn: true,
  email: "ada@example.com",
  serviceUrl: "http://localhost:3000",
  serviceUrlLocked: false,
  termsAccepted: true,
  ...patch,
});

export const updates = (patch: Partial<UpdateStatus> = {}): UpdateStatus => ({
  state: "idle",
  currentVersion: "1.0.0",
  supported: true,
  dismissed: false,
  ...patch,
});

export const workspace = (name = "Films", lastVideo?: string): WorkspaceInfo => ({
  root: `/home/ada/${name}`,
  manifest: { id: `id-of-${name}`, name, formatVersion: 1, createdAt: "2025-01-01T00:00:00Z", lastVideo },
});

export const video = (slug: string, patch: Partial<VideoSummary> = {}): VideoSummary => ({
  slug,
  title: slug,
  description: `About ${slug}`,
  manifestPath: `videos/${slug}/video.json`,
  updatedAt: "2025-01-01T00:00:00Z",
  fps: 30,
  durationInFrames: 300,
  formats: [toFormat(FORMAT_PRESETS[0])],
  clipCount: 1,
  trackCount: 1,
  ...patch,
});

const DONE: StageCheck[] = [{ label: "Written", ok: true, required: true }];

/** The stages of a video of which the first `approved` are. */
export const workflow = (slug: string, approved: number, checks = DONE): WorkflowStatus => ({
  video: slug,
  current: STAGE_IDS[approved] ?? "video",
  stages: STAGE_IDS.map((id, index) => ({
    id,
    unlocked: index <= approved,
    approvedAt: index < approved ? "2025-01-01T00:00:00Z" : null,
    checks,
    ready: checks.every(({ ok, required }) => ok || !required),
  })),
});
