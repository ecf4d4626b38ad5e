import { Camera, Check, RefreshCw, Sparkles } from "lucide-react";
import { useState } from "react";
import { IMAGE_TIERS } from "../../../../src/shared/app/settings.ts";
import { IMAGE_TIER_INFO } from "../../../../src/shared/assistant/model-tiers.ts";
import {
  DEFAULT_ENHANCE_PROMPT,
  DEFAULT_REPLACE_PROMPT,
  type BackgroundGeneration,
} from "../../../../src/shared/background.ts";
import { fileName } from "../../../../src/shared/workspace/files.ts";
import { api } from "../../../api.ts";
import {
  Banner,
  Button,
  formatClock,
  InspectorRow,
  InspectorSection,
  monoClass,
  ownEscape,
  rowLabelClass,
  SegmentedField,
  TextArea,
} from "../../../shell/kit/index.ts";
import { Caption, Hint, useAttempt, type PanelProps } from "./parts.tsx";
import { PictureChoice } from "./thumbnail.tsx";

/** A picture that was generated while the editor is open. */
export interface BackgroundCandidate {
  image: string;
  kind: BackgroundGeneration["kind"];
}

const KINDS = {
  enhance: {
    title: "Enhance with AI",
    intro: "AI redraws your room from one frame: same camera, layout and light, tidied and better lit.",
    defaultPrompt: DEFAULT_ENHANCE_PROMPT,
  },
  replace: {
    title: "Generate with AI",
    intro: "AI makes a new room that matches your camera's angle and light.",
    defaultPrompt: DEFAULT_REPLACE_PROMPT,
  },
};

const TIER_OPTIONS = IMAGE_TIERS.map((tier) => {
  const { name, summary } = IMAGE_TIER_INFO[tier];
  return { value: tier, label: name.replace(" Quality", ""), title: summary };
});

/** Times that are no further apart than this mean the same frame. Seconds. */
const SAME_FRAME = 0.02;

interface GenerateSectionProps extends PanelProps {
  kind: BackgroundCandidate["kind"];
  /** Of this kind, oldest first. */
  candidates: BackgroundCandidate[];
  onCandidate: (candidate: BackgroundCandidate) => void;
}

/** Makes a background picture with AI, from one frame of the footage. */
export function GenerateSection({
  slug,
  src,
  kind,
  effect,
  onChange,
  time,
  onSeek,
  candidates,
  onCandidate,
}: GenerateSectionProps) {
  const { title, intro, defaultPrompt } = KINDS[kind];
  const own = effect.generation?.kind === kind ? effect.generation : undefined;
  const [prompt, setPrompt] = useState(own?.prompt ?? defaultPrompt);
  const [tier, setTier] = useState(own?.tier ?? "high");
  const [referenceTime, setReferenceTime] = useState(own?.referenceTime ?? time);
  const [busy, setBusy] = useState(false);
  const [pending, setPending] = useState(false);
  const { error, attempt } = useAttempt();

  // The picture goes into the draft also when this section has gone by then.
  const generate = async () => {
    setBusy(true);
    await attempt(async () => {
      const made = await api.background.generate(slug, src, { kind, prompt, tier, referenceTime, effect });
      const generation = {
        kind,
        prompt: made.prompt,
        tier,
        referenceTime,
        generatedAt: new Date().toISOString(),
      };
      onCandidate({ image: made.image, kind });
      setPending(true);
      onChange((draft) => ({ ...draft, image: made.image, generation }));
    });
    setBusy(false);
  };

  return (
    <InspectorSection id={`background-generate-${kind}`} title={title} defaultOpen={kind === "enhance"}>
      <div className="flex flex-col gap-2">
        <Hint>{intro} You aren't sent or redrawn; you stay exactly as filmed.</Hint>
        <div>
          <InspectorRow
            label="Room from"
            hint="The frame the AI works from. Pick one where the room is clearly visible."
          >
            <Button
              variant="ghost"
              size="sm"
              tooltip="Show this frame"
              className={monoClass}
              onClick={() => onSeek(referenceTime)}
            >
              {formatClock(referenceTime)}
            </Button>
            {Math.abs(time - referenceTime) > SAME_FRAME && (
              <Button size="sm" icon={<Camera />} className="ml-auto" onClick={() => setReferenceTime(time)}>
                Use this frame
              </Button>
            )}
          </InspectorRow>
          <div className="flex items-center justify-between">
            <span className={rowLabelClass}>Prompt</span>
            {prompt !== defaultPrompt && (
              <Button variant="ghost" size="sm" onClick={() => setPrompt(defaultPrompt)}>
                Reset
              </Button>
            )}
          </div>
          <TextArea
            {...ownEscape(true)}
            aria-label="Prompt"
            value={prompt}
            onChange={({ target }) => setPrompt(target.value)}
            className="block min-h-33 resize-y! px-2! text-xs!"
          />
        </div>
        {/* The four names need more room than a row gives its controls. */}
        <div className="*:grid-cols-[auto_minmax(0,1fr)]! *:gap-6">
          <InspectorRow
            label="Quality"
            hint="Higher quality follows the room more precisely and takes longer."
          >
            <div className="grid flex-1">
              <SegmentedField label="Image quality" options={TIER_OPTIONS} value={tier} onChange={setTier} />
            </div>
          </InspectorRow>
        </div>
        {pending ? (
          <Banner
            tone="accent"
            actions={
              <>
                <Button size="sm" icon={<Check />} onClick={() => setPending(false)}>
                  Accept
                </Button>
                <Button size="sm" icon={<RefreshCw />} busy={busy} disabled={busy} onClick={generate}>
                  Regenerate
                </Button>
              </>
            }
          >
            The new background is in the preview. Keep it, or try again.
          </Banner>
        ) : (
          <Button icon={<Sparkles />} busy={busy} disabled={busy || !prompt.trim()} onClick={generate}>
            {busy ? "Making the background…" : effect.image && own ? "Generate another" : "Generate"}
          </Button>
        )}
        {busy && <Hint>Usually under a minute. You can keep adjusting meanwhile.</Hint>}
        {error && (
          <Banner
            tone="danger"
            actions={
              <Button size="sm" onClick={generate}>
                Try again
              </Button>
            }
          >
            {error}
          </Banner>
        )}
        {candidates.length > 1 && (
          <div>
            <Caption>Made this session</Caption>
            <div className="grid grid-cols-4 gap-2">
              {candidates.map(({ image }) => (
                <PictureChoice
                  key={image}
                  path={image}
                  name={fileName(image)}
                  selected={image === effect.image}
                  onChoose={() => onChange((draft) => ({ ...draft, image }))}
                />
              ))}
            </div>
          </div>
        )}
      </div>
    </InspectorSection>
  );
}
