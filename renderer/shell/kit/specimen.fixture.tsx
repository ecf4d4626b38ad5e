import { useLayoutEffect, useState, type ComponentType } from "react";
import { flushSync } from "react-dom";
import { showPage } from "../../page.tsx";
import {
  ColorField,
  CustomSize,
  FormatList,
  Knob,
  NumberField,
  PrimaryFormatPicker,
  ReadOnlyField,
  SegmentedField,
  Spinner,
  TextAreaField,
  TextField,
  type KnobProps,
} from "./index.ts";

const CONTROLS = {
  ColorField,
  CustomSize,
  FormatList,
  Knob: (props: KnobProps) => <Knob {...props} format={(value) => (value === 0 ? "Off" : String(value))} />,
  NumberField,
  PrimaryFormatPicker,
  ReadOnlyField,
  SegmentedField,
  Spinner,
  TextAreaField,
  TextField,
};

/** For tests: one control at a time, held by a caller that stores what it reports. */
export interface Specimen {
  name: keyof typeof CONTROLS;
  props: Record<string, unknown>;
  /** The prop that holds what is reported. */
  holds?: string;
  /** The prop that it is reported through. */
  reports?: string;
}

declare global {
  interface Window {
    show(specimen: Specimen): void;
    /** What the control has reported since it was shown. */
    reported: unknown[];
  }
}

function Shelf() {
  const [specimen, setSpecimen] = useState<Specimen & { id: number }>();
  useLayoutEffect(() => {
    window.reported = [];
    window.show = (next) => {
      window.reported = [];
      flushSync(() => setSpecimen((last) => ({ ...next, id: (last?.id ?? 0) + 1 })));
    };
  }, []);
  return <main className="w-120 p-24">{specimen && <Held key={specimen.id} {...specimen} />}</main>;
}

function Held({ name, props, holds = "value", reports = "onChange" }: Specimen) {
  const Control = CONTROLS[name] as ComponentType<Record<string, unknown>>;
  const [value, setValue] = useState(props[holds]);
  const report = (now: unknown) => {
    window.reported.push(now);
    setValue(now);
  };
  return <Control {...props} {...{ [holds]: value, [reports]: report }} />;
}

showPage(<Shelf />);
