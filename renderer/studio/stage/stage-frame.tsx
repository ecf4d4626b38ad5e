import { Sparkles, TriangleAlert } from "lucide-react";
import { useState, type ReactNode } from "react";
import { newStageGeneration, stageAddress } from "../../../src/shared/addresses.ts";
import { Button, monoClass, Spinner } from "../../shell/kit/index.ts";
import { useStore } from "../../store.ts";
import { askAssistantToFixHang } from "./problems/index.ts";
import { stageStatusMessage } from "./status.ts";
import type { StageHost } from "./stage-host.ts";

export interface StageFrameProps {
  host: StageHost;
  /** What the process is at, such as compiling. */
  processing?: { message: string } | null;
  /** About footage whose background is being processed. */
  backgroundStatus?: string | null;
}

/** Shows a stage, and how to go on when it has stopped. */
export function StageFrame({ host, processing, backgroundStatus }: StageFrameProps) {
  const { generation, hang, status } = useStore(host);
  if (hang) return <HungScreen host={host} module={hang.module} />;
  const message = stageStatusMessage(processing, status, backgroundStatus);
  return (
    <div className="relative size-full">
      <Frame key={generation} host={host} />
      {message && <StatusBadge>{message}</StatusBadge>}
    </div>
  );
}

/** The stage gets neither the pointer nor the keyboard: a click on the picture would take the editor's keys away. */
function Frame({ host }: { host: StageHost }) {
  const [address] = useState(() => stageAddress(newStageGeneration(), "stage.html"));
  return (
    <iframe
      title="Stage"
      src={address}
      sandbox="allow-scripts"
      allow="autoplay"
      tabIndex={-1}
      onLoad={(event) => host.connect(event.currentTarget.contentWindow!)}
      className="pointer-events-none absolute inset-0 size-full border-0 bg-transparent scheme-light"
    />
  );
}

/** In the corner of a picture that is about to change. */
export const StatusBadge = ({ children }: { children: ReactNode }) => (
  <div
    role="status"
    className="kit-late pointer-events-none absolute top-3 right-3 flex items-center gap-1.5 rounded-md bg-picture-shade px-2 py-1 text-xs text-on-picture"
  >
    <Spinner size={12} />
    {children}
  </div>
);

function HungScreen({ host, module }: { host: StageHost; module: string | undefined }) {
  const fix = () => {
    askAssistantToFixHang(module);
    host.restart(module);
  };
  return (
    <div
      role="alert"
      className="flex size-full flex-col items-center justify-center-safe gap-2 overflow-y-auto p-8 pb-20 text-center"
    >
      <TriangleAlert size={28} strokeWidth={1.5} className="mb-1 text-warning-ink" />
      <h2 className="font-display text-lg font-semibold">The preview stopped responding</h2>
      <p className="max-w-[56ch] text-base text-pretty text-muted select-text">
        {module ? (
          <>
            This happened after <span className={`${monoClass} text-ink`}>{module}</span> changed. It may
            contain an infinite loop or very heavy work during render.
          </>
        ) : (
          "A component may contain an infinite loop or very heavy work during render."
        )}{" "}
        The preview was stopped; the rest of the app is unaffected.
      </p>
      <div className="mt-4 flex flex-wrap justify-center gap-2">
        <Button variant="solid" icon={<Sparkles />} onClick={fix}>
          Ask the assistant to fix
        </Button>
        <Button onClick={() => host.restart()}>Restart preview</Button>
        {module && <Button onClick={() => host.restart(module)}>Restart without this component</Button>}
      </div>
    </div>
  );
}
