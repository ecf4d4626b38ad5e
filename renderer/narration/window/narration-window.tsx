import { ChevronLeft, ChevronRight, Mic } from "lucide-react";
import { useEffect, useMemo } from "react";
import { onSaveNow } from "../../../src/shared/bridge/index.ts";
import type { NarrationSnapshot, NarrationStep } from "../../../src/shared/narration/session.ts";
import { api } from "../../api.ts";
import { SYSTEM_CLOCK } from "../../clock.ts";
import {
  AppMenuButton,
  AudioPlayerProvider,
  Centered,
  IconButton,
  Spinner,
  toast,
} from "../../shell/kit/index.ts";
import { useStore } from "../../store.ts";
import { FinishScreen } from "../finish/finish-screen.tsx";
import { hasTake, Narration, type NarrationScreen } from "../narration.ts";
import { RecordScreen } from "../record/record-screen.tsx";
import { showFailure } from "../requests.ts";
import { ReviewScreen } from "../review/review-screen.tsx";
import { sectionName } from "../texts.ts";
import { ProgressScreen } from "./progress-screen.tsx";
import { Rail } from "./rail.tsx";

export function NarrationWindow({ slug, sectionId }: { slug: string; sectionId?: string }) {
  const narration = useNarration(slug, sectionId);
  const { snapshot, error, screen } = useStore(narration);
  useEffect(() => void (document.title = "Record narration"), []);

  if (!snapshot || !screen) {
    return (
      <Centered>
        <AppMenuButton corner />
        {error ? <p className="max-w-[60ch] select-text">{error}</p> : <Spinner size={20} />}
      </Centered>
    );
  }
  const step = screen.kind === "section" ? snapshot.steps[screen.index] : undefined;
  return (
    <div className="notices-on-top flex h-full flex-col">
      <Header title={snapshot.title} step={step} onGo={(index) => narration.go(index)} />
      <div className="flex min-h-0 flex-1">
        <Rail narration={narration} snapshot={snapshot} screen={screen} />
        <main key={`${screen.kind} ${step?.sectionId}`} className="min-w-0 flex-1 overflow-y-auto">
          <AudioPlayerProvider>
            <CurrentScreen narration={narration} snapshot={snapshot} screen={screen} />
          </AudioPlayerProvider>
        </main>
      </div>
    </div>
  );
}

/** A take's length mustn't jump when the computer's time is set. */
const clock = { ...SYSTEM_CLOCK, now: () => performance.now() };

function useNarration(slug: string, sectionId: string | undefined): Narration {
  const narration = useMemo(
    () => new Narration({ slug, bridge: api.narration, clock, onError: showFailure }, sectionId),
    [slug, sectionId],
  );
  useEffect(() => narration.follow(), [narration]);
  useEffect(
    () =>
      api.narration.onProgress(async (event) => {
        const isSaved = event.slug === slug && event.job === "commit" && event.state === "done";
        const problem = isSaved && (await api.studio.outdatedNarration(slug).catch(() => null));
        if (problem)
          toast(problem.message, { id: "film", description: "Ask the assistant to fit the film." });
      }),
    [slug],
  );
  useEffect(() => onSaveNow(() => narration.saveNow()), [narration]);
  useEffect(() => {
    addEventListener("focus", narration.refresh);
    return () => removeEventListener("focus", narration.refresh);
  }, [narration]);
  return narration;
}

interface CurrentScreenProps {
  narration: Narration;
  snapshot: NarrationSnapshot;
  screen: NarrationScreen;
}

function CurrentScreen({ narration, snapshot, screen }: CurrentScreenProps) {
  if (snapshot.steps.length === 0) {
    return (
      <Centered>
        <p className="max-w-[48ch]">
          No sections have a manual speaker. On the Script tab, set a section's speaker to{" "}
          <strong className="font-medium text-ink">Manual speaker</strong> to record it yourself.
        </p>
      </Centered>
    );
  }
  if (screen.kind !== "section") {
    const Summary = screen.kind === "overview" ? ProgressScreen : FinishScreen;
    return <Summary narration={narration} snapshot={snapshot} />;
  }
  const step = snapshot.steps[screen.index]!;
  return step.state === "not-recorded" || (screen.rerecord && !hasTake(step)) ? (
    <RecordScreen narration={narration} step={step} options={snapshot.session.options} />
  ) : (
    <ReviewScreen narration={narration} step={step} />
  );
}

interface HeaderProps {
  title: string;
  step: NarrationStep | undefined;
  onGo: (index: number) => void;
}

const Header = ({ title, step, onGo }: HeaderProps) => (
  <header className="window-handle window-buttons flex h-13 shrink-0 items-center gap-2 border-b border-line">
    <AppMenuButton />
    <Mic size={16} className="ml-2 shrink-0 text-accent-ink" />
    <h1 className="min-w-0 flex-1 truncate font-medium">
      Record narration <span className="font-normal text-muted">· {title}</span>
    </h1>
    {step && (
      <>
        <span className="text-sm text-muted tabular-nums">{`${sectionName(step)} of ${step.total}`}</span>
        <IconButton
          label="Previous section"
          icon={<ChevronLeft />}
          disabled={step.index === 0}
          onClick={() => onGo(step.index - 1)}
        />
        <IconButton
          label="Next section"
          icon={<ChevronRight />}
          disabled={step.index === step.total - 1}
          onClick={() => onGo(step.index + 1)}
        />
      </>
    )}
  </header>
);
