import { lazy, Suspense } from "react";
import { videoPaths, type VideoSummary } from "../../../src/shared/workspace/videos.ts";
import { briefFile, ReadError, useSyncedRecord, useWorkspaceChange } from "../../shell/workspace/index.ts";

const BriefView = lazy(async () => ({ default: (await import("./brief-view.tsx")).BriefView }));

export function BriefTab({ video: { slug } }: { video: VideoSummary }) {
  const { value, record } = useSyncedRecord(briefFile(slug));
  // A brief without a heading has the video's title.
  useWorkspaceChange(({ paths }) => {
    if (paths.includes(videoPaths(slug).manifest)) void record.refresh();
  });
  if (!value) return <ReadError stage="brief" record={record} />;
  return (
    <Suspense>
      <BriefView slug={slug} record={record} />
    </Suspense>
  );
}
