import { Check, ChevronDown, Clapperboard, Coins, Gem, Zap } from "lucide-react";
import { useRef, useState, type KeyboardEvent, type ReactNode } from "react";
import {
  availableVideoModels,
  VIDEO_MODEL_GROUPS,
  videoModel,
  type VideoModel,
} from "../../../src/shared/media/video-models.ts";
import { Badge, Button, Dialog, Meter } from "../../shell/kit/index.ts";

interface VideoModelPickerProps {
  /** Null follows the inherited model. */
  value: string | null;
  onChange: (modelId: string | null) => void;
  inherit: { label: string; modelId: string };
  variant?: "field" | "chip";
}

export function VideoModelPicker({ value, onChange, inherit, variant = "field" }: VideoModelPickerProps) {
  const [open, setOpen] = useState(false);
  const chosen = useRef<HTMLButtonElement>(null);
  const own = videoModel(value ?? undefined);
  const inherited = videoModel(inherit.modelId)!;
  const { name } = own ?? inherited;

  const option = (id: string | null, label: string, className: string, content: ReactNode) => {
    const hasFocus = id === (own?.id ?? null);
    return (
      <button
        key={id}
        ref={hasFocus ? chosen : undefined}
        type="button"
        role="radio"
        aria-label={label}
        aria-checked={id === value}
        tabIndex={hasFocus ? 0 : -1}
        onClick={() => {
          onChange(id);
          setOpen(false);
        }}
        className={`rounded-lg border border-line-strong text-left transition-colors hover:border-faint aria-checked:border-accent aria-checked:bg-accent-soft ${className}`}
      >
        {content}
      </button>
    );
  };
  const follows = ` · ${inherited.name}. Follows the video when its default changes.`;
  const trigger = {
    "aria-label": `Video model: ${name}. Change model`,
    icon: <Clapperboard className="text-muted" />,
    onClick: () => setOpen(true),
  };

  return (
    <>
      {variant === "chip" ? (
        <Button
          {...trigger}
          variant="ghost"
          size="sm"
          className="h-7! min-w-0 shrink! overflow-hidden font-normal"
        >
          {/* Where both don't fit, the words before the name wrap out of sight. */}
          <span className="flex h-4 min-w-0 flex-row-reverse flex-wrap justify-end gap-x-1 overflow-hidden">
            <span className="order-last text-muted">AI video:</span> <span className="truncate">{name}</span>
          </span>
        </Button>
      ) : (
        <Button {...trigger} className="min-w-0 flex-1 bg-field! px-2.5! font-normal shadow-none!">
          <span className="flex-1 truncate text-left">{own ? name : `${inherit.label} (${name})`}</span>
          <ChevronDown className="size-3.5! text-muted" />
        </Button>
      )}
      <Dialog
        open={open}
        onClose={() => setOpen(false)}
        title="Choose a video model"
        description="Trade speed, quality and cost, or pick a specialist for consistent characters or copied motion."
        width={780}
        focus={chosen}
      >
        <div
          role="radiogroup"
          aria-label="Video model"
          onKeyDown={moveFocus}
          className="flex flex-col gap-5 pb-5"
        >
          {option(
            null,
            inherit.label + follows,
            "px-3.5 py-2.5 text-sm text-muted",
            <>
              <span className="font-medium text-ink">{inherit.label}</span>
              {follows}
            </>,
          )}
          {VIDEO_MODEL_GROUPS.map(({ id, label, summary }) => {
            const models = availableVideoModels().filter(({ group }) => group === id);
            if (models.length === 0) return null;
            return (
              <section key={id}>
                <h3 className="text-sm font-semibold">{label}</h3>
                <p className="text-xs text-muted">{summary}</p>
                <div className="mt-2.5 grid grid-cols-2 gap-2.5">
                  {models.map((model) =>
                    option(model.id, model.name, "flex flex-col gap-2.5 p-3.5", <ModelCard model={model} />),
                  )}
                </div>
              </section>
            );
          })}
        </div>
      </Dialog>
    </>
  );
}

/** Choosing closes the dialog, so the arrows only walk through the options. */
function moveFocus(event: KeyboardEvent<HTMLElement>): void {
  const step = { ArrowUp: -1, ArrowLeft: -1, ArrowDown: 1, ArrowRight: 1 }[event.key];
  if (!step) return;
  event.preventDefault();
  const options = [...event.currentTarget.querySelectorAll<HTMLElement>("[role=radio]")];
  options.at((options.indexOf(event.target as HTMLElement) + step) % options.length)?.focus();
}

const ModelCard = ({ model }: { model: VideoModel }) => (
  <>
    <div>
      <p className="text-base font-semibold">{model.name}</p>
      <p className="text-xs text-muted">{model.summary}</p>
    </div>
    <ul className="flex flex-1 flex-col gap-1 text-xs">
      {model.highlights.map((highlight) => (
        <li key={highlight} className="flex gap-1.5">
          <Check size={13} className="mt-0.5 shrink-0 text-accent-ink" />
          {highlight}
        </li>
      ))}
    </ul>
    <div className="flex flex-col gap-1">
      <Meter icon={<Zap />} label="Speed" value={model.speed} />
      <Meter icon={<Gem />} label="Quality" value={model.quality} />
      <Meter icon={<Coins />} label="Cost" value={model.cost} />
    </div>
    <div className="flex flex-wrap items-center gap-1">
      {model.resolutions.map(({ id }) => (
        <Badge key={id} tone={id === model.defaultResolution ? "accent" : "neutral"}>
          {id}
        </Badge>
      ))}
      <span className="ml-auto font-mono text-[10px] text-faint">{model.gatewayId}</span>
    </div>
  </>
);
