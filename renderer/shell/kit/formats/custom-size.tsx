import { useState } from "react";
import { customFormat, isValidDimension } from "../../../../src/shared/formats.ts";
import type { VideoFormat } from "../../../../src/shared/schema/manifest.ts";
import { Button } from "../controls/button.tsx";
import { Input } from "../fields/form.tsx";

export interface CustomSizeProps {
  onAdd: (format: VideoFormat) => void;
  submitLabel?: string;
}

export function CustomSize({ onAdd, submitLabel = "Add" }: CustomSizeProps) {
  const [width, setWidth] = useState("1920");
  const [height, setHeight] = useState("1080");
  const valid = isValidDimension(Number(width)) && isValidDimension(Number(height));
  const add = () => valid && onAdd(customFormat(Number(width), Number(height)));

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
    <div className="flex items-center gap-2">
      {side("Width", width, setWidth)}
      <span className="text-muted">×</span>
      {side("Height", height, setHeight)}
      <Button disabled={!valid} tooltip={valid ? undefined : "Use 240–7680 pixels."} onClick={add}>
        {submitLabel}
      </Button>
    </div>
  );
}
