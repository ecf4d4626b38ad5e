import { ArrowLeft, Clapperboard, TriangleAlert } from "lucide-react";
import { useEffect, useState, useSyncExternalStore } from "react";
import { atVersion, loadable } from "../../../../src/shared/addresses.ts";
import {
  backgroundUrl,
  resolveBackground,
  type BackgroundEffect,
  type BackgroundRequest,
} from "../../../../src/shared/background.ts";
import { stableJson } from "../../../../src/shared/base/hash.ts";
import type { BackgroundPreview } from "../../../../src/shared/media/background-jobs.ts";
import { api, ipcErrorMessage } from "../../../api.ts";
import { Banner, Button } from "../../../shell/kit/index.ts";
import { useWorkspace } from "../../../shell/workspace/index.ts";
import { useStill, type useFootageInfo } from "../status/bindings.ts";
import { percentOf, type JobFollower } from "../status/jobs.ts";
import { ClipViewport } from "./clip-viewport.tsx";
import { CompareField, type CompareView } from "./compare-views.tsx";
import { FrameViewport } from "./frame-viewport.tsx";

const PREVIEW_SECONDS = 8;

interface ComparisonProps {
  src: string;
  draft: BackgroundEffect;
  footage: ReturnType<typeof useFootageInfo>;
  /** Of the draft's composite. */
  job: JobFollower;
  /** Seconds of the footage. */
  time: number;
  onTime: (seconds: number) => void;
}

/** The editor's left column: the draft beside what was filmed, on one frame or in a few seconds of motion. */
export function Comparison({ src, draft, footage, job, time, onTime }: ComparisonProps) {
  const [view, setView] = useState<CompareView>("result");
  const effect = resolveBackground(draft);
  const stills = useStill(src, draft, time);
  const preview = useQualityPreview(src, draft);
  const readyKey = useSyncExternalStore(job.subscribe, () =>
    job.state?.state === "ready" ? job.state.key : null,
  );

  const warnings = footage.error ? [footage.error] : (footage.info?.warnings ?? []);
  const note = preview.isOutdated
    ? "Settings changed since the motion preview"
    : stills.still && !stills.still.exact
      ? "Quick preview of this frame"
      : undefined;
  return (
    <div className="flex min-w-0 flex-1 flex-col">
      {warnings.length > 0 && (
        <div className="px-3 pt-2">
          <Banner tone="warning" icon={<TriangleAlert />}>
            {warnings.map((warning) => (
              <p key={warning}>{warning}</p>
            ))}
          </Banner>
        </div>
      )}
      <div className="flex flex-wrap items-center justify-end gap-2 border-b border-line px-3 py-2">
        <div className="mr-auto flex">
          <CompareField value={view} onChange={setView} disabled={!effect} />
        </div>
        {preview.clip && (
          <Button variant="ghost" icon={<ArrowLeft />} onClick={preview.drop}>
            Back to frames
          </Button>
        )}
        <Button
          icon={<Clapperboard />}
          busy={preview.busy}
          disabled={!effect || preview.busy}
          tooltip={`Process ${PREVIEW_SECONDS} seconds from here exactly as export will, to check hands, hair and movement.`}
          onClick={() => preview.make(time)}
        >
          {preview.busy ? <PreviewProgress src={src} /> : `Preview ${PREVIEW_SECONDS} s of motion`}
        </Button>
      </div>
      {preview.clip ? (
        <ClipViewport key={preview.clip.video} clip={preview.clip} view={view} />
      ) : (
        <FrameViewport
          {...stills}
          src={src}
          info={footage.info}
          time={time}
          onTime={onTime}
          view={view}
          composite={effect && readyKey ? compositeSource({ src, effect }, readyKey) : null}
          note={note}
        />
      )}
      {preview.error && (
        <div className="border-t border-line px-3 py-2">
          <Banner tone="danger">{preview.error}</Banner>
        </div>
      )}
    </div>
  );
}

/**
 * The address answers with the plain footage until the composite is ready, and a page never loads an address twice.
 * So the finished one is asked for under a version of its own, taken from the job's hexadecimal key.
 */
function compositeSource(request: BackgroundRequest, key: string): string {
  const address = backgroundUrl({ assetBase: api.files.mediaUrl(""), request });
  return atVersion(loadable(address), Number.parseInt(key.slice(0, 12), 16));
}

/** The motion preview. It is kept when the draft changes, and `clip` has it again when the draft comes back. */
function useQualityPreview(src: string, draft: BackgroundEffect) {
  const [made, setMade] = useState<{ clip: BackgroundPreview; effectKey: string } | null>(null);
  const [busy, setBusy] = useState(false);
  const [error, setError] = useState<string | null>(null);
  const effectKey = stableJson(draft);

  const make = async (start: number) => {
    setBusy(true);
    setError(null);
    try {
      setMade({ clip: await api.background.preview(src, draft, start, PREVIEW_SECONDS), effectKey });
    } catch (failure) {
      const text = ipcErrorMessage(failure);
      if (text !== "Cancelled") setError(text);
    }
    setBusy(false);
  };
  const clip = made?.effectKey === effectKey ? made.clip : null;
  return { clip, isOutdated: made !== null && !clip, busy, error, make, drop: () => setMade(null) };
}

/** Lives while one motion preview is being made. */
function PreviewProgress({ src }: { src: string }) {
  const { root } = useWorkspace().info;
  const [percent, setPercent] = useState(0);
  useEffect(
    () =>
      api.background.onStatus((status) => {
        if (status.preview && status.root === root && status.src === src) setPercent(percentOf(status));
      }),
    [root, src],
  );
  return <span className="tabular-nums">Processing preview {percent}%</span>;
}
