import { useState } from "react";
import { customFormat, isValidDimension } from "../../../../src/shared/formats.ts";
import type { VideoFormat } from "../../../../src/shared/schema/manifest.ts";
import { Button } from "../controls/button.tsx";
import { Input } from "../fields/form.tsx";

export interface CustomSizeProps {
  onAdd: (format: VideoFormat) => void;
  submitLabel?: string;
  /** The size to begin with. What is typed over it counts as soon as the fields are left, even if it isn't valid. */
  size?: VideoFormat;
}

export function CustomSize({ onAdd, submitLabel = "Add", size }: CustomSizeProps) {
  const [width, setWidth] = useState(String(size?.width ?? 1920));
  const [height, setHeight] = useState(String(size?.height ?? 1080));
  const valid = isValidDimension(Number(width)) && isValidDimension(Number(height));
  const report = () => onAdd(customFormat(Number(width), Number(height)));
  const add = () => valid && report();

  const side = (label: string, value: string, onChange: (digits: string) => void) => (
    <Input
      mono
      aria-label={label}
      inputMode="numeric"
      autoComplete="off"
      value={value}
      onChange={(event) => onChange(event.target.value.replace(/[^0-9]/g, ""))}
      onKeyDown={(event) => {
        if (event.key !== "Enter") return;
        event.preventDefault(); // the form around it isn't meant
        add();
      }}
      className="h-8! w-20! text-sm!"
    />
  );
  return (
    <div onBlur={size && report} className="flex items-center gap-2">
      {side("Width", width, setWidth)}
      <span className="text-muted">×</span>
      {side("Height", height, setHeight)}
      <Button disabled={!valid} tooltip={valid ? undefined : "Use 240–7680 pixels."} onClick={add}>
        {submitLabel}
      </Button>
    </div>
  );
}
