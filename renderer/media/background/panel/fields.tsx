/** The fields that the editor's panel and a clip's inspector share. */
import { memo } from "react";
import {
  BACKGROUND_DEFAULTS,
  BACKGROUND_MODES,
  type BackgroundMode,
} from "../../../../src/shared/background.ts";
import { SegmentedField, SliderField, type SegmentedFieldProps } from "../../../shell/kit/index.ts";
import { formatPercent } from "./parts.tsx";

const MODE_OPTIONS = BACKGROUND_MODES.map(({ id, label, hint }) => ({ value: id, label, title: hint }));

export const ModeField = memo(function ModeField(
  field: Pick<SegmentedFieldProps<BackgroundMode>, "value" | "onChange" | "size">,
) {
  return <SegmentedField label="Background" options={MODE_OPTIONS} {...field} />;
});

interface BlurSliderProps {
  value: number | undefined;
  onChange: (blur: number) => void;
}

export const BlurSlider = ({ value = BACKGROUND_DEFAULTS.blur, onChange }: BlurSliderProps) => (
  <SliderField
    label="Blur amount"
    min={0}
    max={100}
    step={1}
    value={value}
    format={formatPercent}
    onChange={onChange}
  />
);
