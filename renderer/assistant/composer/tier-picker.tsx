import { Check, ChevronDown, Coins, Gem, Image, Info, Sparkle, Video, Zap } from "lucide-react";
import { useRef, useState } from "react";
import {
  DEFAULT_IMAGE_TIER,
  DEFAULT_TIER,
  IMAGE_TIERS,
  MODEL_TIERS,
  type ImageTier,
  type ModelTier,
} from "../../../src/shared/app/settings.ts";
import { IMAGE_TIER_INFO, TIER_INFO, type TierInfo } from "../../../src/shared/assistant/model-tiers.ts";
import {
  Badge,
  Banner,
  Button,
  Choice,
  Choices,
  classes,
  Dialog,
  Meter,
  Tabs,
} from "../../shell/kit/index.ts";
import { SECTION_PICTURES, TIER_ICONS } from "./tier-drawings.tsx";

const SECTIONS = [
  {
    id: "text",
    label: "Text (AI agent)",
    description: "Writing, planning, scripts and code.",
    icon: <Sparkle />,
  },
  {
    id: "image",
    label: "Image generation",
    description: "Storyboards, concept art and stills.",
    icon: <Image />,
  },
  { id: "video", label: "Video generation", description: "Clips, animation and motion.", icon: <Video /> },
] as const;
type Section = (typeof SECTIONS)[number];

interface Tiers {
  tier: ModelTier;
  imageTier: ImageTier;
}

/** Names the text tier, and opens the dialog in which both tiers are chosen. */
export function TierPicker({ tier, imageTier, onApply }: Tiers & { onApply: (tiers: Tiers) => void }) {
  const [open, setOpen] = useState(false);
  const [section, setSection] = useState<Section["id"]>("text");
  const [pending, setPending] = useState<Tiers>({ tier, imageTier });
  const selectedCard = useRef<HTMLElement>(null);

  const show = () => {
    setPending({ tier, imageTier });
    setSection("text");
    setOpen(true);
  };
  const close = () => setOpen(false);
  const apply = () => {
    onApply(pending);
    close();
  };

  return (
    <>
      <Button
        size="sm"
        variant="ghost"
        icon={TIER_ICONS[tier]}
        aria-label={`Generation settings: text ${TIER_INFO[tier].name}, images ${IMAGE_TIER_INFO[imageTier].name}. Change settings`}
        className="px-1.5! text-muted"
        onClick={show}
      >
        {TIER_INFO[tier].name}
        <ChevronDown className="size-3!" />
      </Button>
      <Dialog
        open={open}
        onClose={close}
        title="Generation settings"
        description="Choose the model for each kind of content."
        width={900}
        height={680}
        flush
        focus={selectedCard}
        footer={
          <>
            <p className="flex flex-1 items-center gap-1.5 text-xs text-muted">
              <Info size={14} />
              You can change this anytime.
            </p>
            <Button onClick={close}>Cancel</Button>
            <Button variant="solid" onClick={apply}>
              Apply
            </Button>
          </>
        }
      >
        <div
          ref={(body) => {
            selectedCard.current = body?.querySelector("[aria-checked=true]") ?? null;
          }}
          className="mt-4 h-[calc(100%-16px)] border-y border-line"
        >
          <Tabs
            label="Kind of content"
            orientation="vertical"
            listWidth={230}
            tabs={SECTIONS}
            value={section}
            onChange={setSection}
          >
            <div className="@container flex flex-col gap-4 p-5">
              <SectionBanner section={SECTIONS.find(({ id }) => id === section)!} />
              {section === "text" && (
                <TierList
                  label="Text generation tier"
                  tiers={MODEL_TIERS}
                  info={TIER_INFO}
                  value={pending.tier}
                  recommended={DEFAULT_TIER}
                  onSelect={(tier) => setPending({ ...pending, tier })}
                />
              )}
              {section === "image" && (
                <TierList
                  label="Image generation tier"
                  tiers={IMAGE_TIERS}
                  info={IMAGE_TIER_INFO}
                  value={pending.imageTier}
                  recommended={DEFAULT_IMAGE_TIER}
                  onSelect={(imageTier) => setPending({ ...pending, imageTier })}
                />
              )}
              {section === "video" && (
                <Banner icon={<Info />}>
                  Video models are chosen for each board in the{" "}
                  <strong className="font-semibold">Media</strong> tab, so every board can use the model that
                  suits it.
                </Banner>
              )}
            </div>
          </Tabs>
        </div>
      </Dialog>
    </>
  );
}

const SectionBanner = ({ section }: { section: Section }) => (
  <div className="flex items-center gap-4">
    {SECTION_PICTURES[section.id]}
    <div>
      <h3 className="text-md font-semibold">{section.label}</h3>
      <p className="text-sm text-muted">{section.description}</p>
    </div>
  </div>
);

interface TierListProps<Tier extends string> {
  label: string;
  tiers: readonly Tier[];
  info: Readonly<Record<Tier, TierInfo>>;
  value: Tier;
  recommended: Tier;
  onSelect: (tier: Tier) => void;
}

/** Cheapest first. */
const TierList = <Tier extends string>({
  label,
  tiers,
  info,
  value,
  recommended,
  onSelect,
}: TierListProps<Tier>) => (
  <Choices label={label} value={value} onChange={onSelect} className="flex flex-col gap-2">
    {tiers
      .toSorted((one, other) => info[one].cost - info[other].cost)
      .map((tier) => (
        <TierCard
          key={tier}
          tier={tier}
          info={info[tier]}
          recommended={tier === recommended}
          selected={tier === value}
        />
      ))}
  </Choices>
);

const TierCard = ({
  tier,
  info,
  recommended,
  selected,
}: {
  tier: string;
  info: TierInfo;
  recommended: boolean;
  selected: boolean;
}) => (
  <Choice value={tier} className="flex gap-3 px-3.5 py-3">
    <span
      className={classes(
        "mt-0.5 size-4 shrink-0 rounded-full",
        selected ? "border-5 border-accent bg-on-accent" : "border border-line-strong",
      )}
    />
    <span className="flex min-w-0 flex-1 flex-col gap-x-5 gap-y-2.5 @lg:flex-row @lg:items-center">
      <span className="min-w-0 flex-1">
        <span className="flex items-center gap-2 font-semibold">
          {info.name}
          {recommended && <Badge tone="accent">Recommended</Badge>}
        </span>
        <span className="mb-1.5 block text-sm text-muted">{info.summary}</span>
        {info.highlights.map((highlight) => (
          <span key={highlight} className="flex gap-1.5 py-px text-xs">
            <Check size={13} className="mt-px shrink-0 text-accent-ink" />
            {highlight}
          </span>
        ))}
      </span>
      <span className="flex w-34 shrink-0 flex-col gap-1.5">
        <Meter icon={<Coins />} label="Cost" value={info.cost} />
        <Meter icon={<Zap />} label="Speed" value={info.speed} />
        <Meter icon={<Gem />} label="Quality" value={info.quality} />
      </span>
    </span>
  </Choice>
);
