import { useState, type ReactNode } from "react";
import { FORMAT_PRESETS, toFormat } from "../../../../src/shared/formats.ts";
import type { VideoFormat } from "../../../../src/shared/schema/manifest.ts";
import { Choice, Choices } from "../controls/choice.tsx";
import { bringIntoView } from "../dom/bring-into-view.ts";
import { AspectThumb } from "./aspect-thumb.tsx";
import { CustomSize } from "./custom-size.tsx";

const CUSTOM = "custom";

export interface PrimaryFormatPickerProps {
  value: VideoFormat;
  onChange: (format: VideoFormat) => void;
}

/** The one format that a new video starts with: a preset or a size of one's own. */
export function PrimaryFormatPicker({ value, onChange }: PrimaryFormatPickerProps) {
  const [custom, setCustom] = useState(() => FORMAT_PRESETS.every(({ id }) => id !== value.id));
  const choose = (id: string) => {
    const preset = FORMAT_PRESETS.find((known) => known.id === id);
    setCustom(!preset);
    if (preset) onChange(toFormat(preset));
  };
  return (
    <div className="flex flex-col gap-3">
      <Choices
        label="Format"
        value={custom ? CUSTOM : value.id}
        onChange={choose}
        className="grid grid-cols-3 gap-2"
      >
        {FORMAT_PRESETS.map(({ id, label, aspectRatio, width, height }) => (
          <Tile
            key={id}
            value={id}
            label={label}
            detail={`${aspectRatio} · ${width}×${height}`}
            thumb={
              <AspectThumb width={width} height={height} size={22} active={!custom && id === value.id} />
            }
          />
        ))}
        <Tile
          dashed
          value={CUSTOM}
          label="Custom"
          detail={custom ? `${value.width}×${value.height}` : "Any size"}
          thumb={<AspectThumb width={1} height={1} size={22} active={custom} />}
        />
      </Choices>
      {custom && (
        <div ref={bringIntoView}>
          <CustomSize submitLabel="Use size" size={value} onAdd={onChange} />
        </div>
      )}
    </div>
  );
}

interface TileProps {
  value: string;
  label: string;
  detail: string;
  thumb: ReactNode;
  dashed?: boolean;
}

const Tile = ({ value, label, detail, thumb, dashed }: TileProps) => (
  <Choice value={value} dashed={dashed} className="flex min-w-0 flex-col items-start gap-1.5 p-2.5">
    {thumb}
    <span className="max-w-full min-w-0">
      <span className="block truncate text-sm font-medium">{label}</span>
      <span className="block truncate font-mono text-2xs text-muted">{detail}</span>
    </span>
  </Choice>
);
