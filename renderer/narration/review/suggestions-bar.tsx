import { Ellipsis, Sparkles } from "lucide-react";
import { plural } from "../../../src/shared/base/plural.ts";
import {
  Button,
  IconButton,
  Menu,
  MenuCheck,
  MenuItem,
  MenuSeparator,
  ToggleField,
} from "../../shell/kit/index.ts";
import { useStore } from "../../store.ts";
import type { TakeReview } from "./take-review.ts";

interface SuggestionsBarProps {
  review: TakeReview;
  /** Whether fillers are marked among the words. */
  shown: boolean;
  onShow: (shown: boolean) => void;
}

export function SuggestionsBar({ review, shown, onShow }: SuggestionsBarProps) {
  const { edits, pauses, fillerCount, fillersLeft, pausesLeft } = useStore(review);
  return (
    <div className="flex items-center gap-2 rounded-lg border border-line bg-panel py-2 pr-2 pl-4">
      <Sparkles size={16} className="shrink-0 text-accent-ink" />
      <h3 className="shrink-0 text-sm font-medium">Suggested edits</h3>
      <ToggleField label="Show suggested edits" showState={false} checked={shown} onChange={onShow} />
      <p className="min-w-0 flex-1 truncate pl-1 text-xs text-muted tabular-nums">
        {`${plural(fillerCount, "filler")} · ${plural(pauses.length, "pause")}`}
      </p>
      <Button
        size="sm"
        disabled={fillersLeft.length === 0}
        onClick={() => review.toggleWords(fillersLeft, true)}
      >
        {`Remove all fillers (${fillersLeft.length})`}
      </Button>
      <Button size="sm" disabled={pausesLeft.length === 0} onClick={() => review.shortenPauses()}>
        {`Shorten pauses (${pausesLeft.length})`}
      </Button>
      <Menu align="end" trigger={<IconButton size="sm" label="More edit options" icon={<Ellipsis />} />}>
        <MenuCheck checked={edits.trimEnds} onChange={(trimEnds) => review.change({ trimEnds })}>
          Trim silence at the start and end
        </MenuCheck>
        <MenuSeparator />
        <MenuItem
          disabled={edits.trimStart === undefined && edits.trimEnd === undefined}
          onSelect={() => review.change({ trimStart: undefined, trimEnd: undefined })}
        >
          Reset start and end trim
        </MenuItem>
        <MenuItem onSelect={() => review.reset()}>Reset all edits</MenuItem>
      </Menu>
    </div>
  );
}
