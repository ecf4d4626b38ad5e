import { Plus, Star, X } from "lucide-react";
import { useState } from "react";
import { FORMAT_PRESETS, formatLabel, toFormat } from "../../../../src/shared/formats.ts";
import type { VideoFormat } from "../../../../src/shared/schema/manifest.ts";
import { Button, IconButton } from "../controls/button.tsx";
import { classes } from "../dom/classes.ts";
import { Badge } from "../controls/marks.tsx";
import { Popover } from "../overlays/popover.tsx";
import { AspectThumb } from "./aspect-thumb.tsx";
import { CustomSize } from "./custom-size.tsx";

export interface FormatListProps {
  /** The first one is the primary format. */
  formats: readonly VideoFormat[];
  /** Called with the whole new list. */
  onChange: (formats: VideoFormat[]) => void;
  /** A line of chips in place of rows. */
  compact?: boolean;
}

export function FormatList({ formats, onChange, compact }: FormatListProps) {
  const without = (format: VideoFormat) => formats.filter(({ id }) => id !== format.id);
  return (
    <div className={classes("flex gap-2", compact ? "flex-wrap items-center" : "flex-col items-start")}>
      <ul role="list" aria-label="Formats" className={compact ? "contents" : "flex w-full flex-col gap-2"}>
        {formats.map((format, index) => (
          <Entry
            key={format.id}
            format={format}
            compact={compact}
            primary={index === 0}
            only={formats.length === 1}
            onMakePrimary={() => onChange([format, ...without(format)])}
            onRemove={() => onChange(without(format))}
          />
        ))}
      </ul>
      <AddFormat listed={formats} compact={compact} onAdd={(format) => onChange([...formats, format])} />
    </div>
  );
}

interface EntryProps {
  format: VideoFormat;
  compact?: boolean;
  primary: boolean;
  only: boolean;
  onMakePrimary: () => void;
  onRemove: () => void;
}

function Entry({ format, compact, primary, only, onMakePrimary, onRemove }: EntryProps) {
  const { aspectRatio, width, height } = format;
  const size = <span className="font-mono text-2xs text-muted">{`${width}×${height}`}</span>;
  return (
    <li
      className={classes(
        "flex items-center border bg-raised",
        primary ? "border-accent" : "border-line",
        compact ? "h-8 gap-1.5 rounded-md pr-1 pl-1.5" : "gap-3 rounded-lg py-2 pr-2 pl-3",
      )}
    >
      <AspectThumb width={width} height={height} size={compact ? 16 : 24} active={primary} />
      {compact ? (
        <>
          <span className="text-xs font-medium">{aspectRatio}</span>
          {size}
        </>
      ) : (
        <span className="min-w-0 flex-1">
          <span className="flex gap-2 text-sm">
            <span className="font-medium">{aspectRatio}</span>
            <span className="truncate text-muted">{formatLabel(format)}</span>
          </span>
          <span className="block">{size}</span>
        </span>
      )}
      {primary ? (
        <Badge tone="accent">Primary</Badge>
      ) : (
        <IconButton
          size="sm"
          label="Make primary"
          icon={<Star />}
          onClick={onMakePrimary}
          className="text-muted"
        />
      )}
      <IconButton
        size="sm"
        label={`Remove ${aspectRatio}`}
        tooltip={only ? "A video needs at least one format" : "Remove format"}
        icon={<X />}
        disabled={only}
        onClick={onRemove}
        className="text-muted"
      />
    </li>
  );
}

interface AddFormatProps {
  listed: readonly VideoFormat[];
  compact?: boolean;
  onAdd: (format: VideoFormat) => void;
}

function AddFormat({ listed, compact, onAdd }: AddFormatProps) {
  const [open, setOpen] = useState(false);
  const isListed = (id: string) => listed.some((format) => format.id === id);
  const add = (format: VideoFormat) => {
    if (isListed(format.id)) return;
    onAdd(format);
    setOpen(false);
  };
  const offered = FORMAT_PRESETS.filter(({ id }) => !isListed(id));
  return (
    <Popover
      label="Add format"
      open={open}
      onOpenChange={setOpen}
      flush
      trigger={
        <Button icon={<Plus />} className={classes("border-dashed shadow-none!", compact && "text-xs!")}>
          Add format
        </Button>
      }
    >
      {offered.length > 0 && (
        <div className="flex flex-col border-b border-line p-1">
          {offered.map((preset) => (
            <button
              key={preset.id}
              type="button"
              onClick={() => add(toFormat(preset))}
              className="flex items-center gap-2.5 rounded-sm px-2 py-1.5 text-left hover:bg-hover"
            >
              <AspectThumb width={preset.width} height={preset.height} size={18} />
              <span className="min-w-0">
                <span className="block">
                  {preset.label} <span className="font-mono text-2xs text-muted">{preset.aspectRatio}</span>
                </span>
                <span className="block truncate text-xs text-muted">{preset.hint}</span>
              </span>
            </button>
          ))}
        </div>
      )}
      <div className="flex flex-col gap-2 p-3">
        <h3 className="text-xs font-medium text-muted">Custom size</h3>
        <CustomSize onAdd={add} />
      </div>
    </Popover>
  );
}
