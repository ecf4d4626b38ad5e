import { useState, type ComponentType } from "react";
import { flushSync } from "react-dom";
import { showPage } from "../page.tsx";
import * as kit from "./index.ts";

/** For tests: one control at a time, held by a caller that stores what it reports. */
export interface Specimen {
  /** A control of the kit that takes `value` or another prop, and reports through `onChange`. */
  name: keyof typeof kit;
  props: Record<string, unknown>;
  /** Which prop holds what it reports. */
  holds?: string;
}

declare global {
  interface Window {
    show(specimen: Specimen): void;
    /** What the control has reported since it was shown. */
    reported: unknown[];
  }
}

const OFF_AT_ZERO = { format: (value: number) => (value === 0 ? "Off" : String(value)) };
const FUNCTIONS: Partial<Record<keyof typeof kit, object>> = { Knob: OFF_AT_ZERO };

let change: (specimen: Specimen) => void;
window.reported = [];
window.show = (specimen) => {
  window.reported = [];
  flushSync(() => change(specimen));
};

function Shelf() {
  const [specimen, setSpecimen] = useState<Specimen & { id: number }>();
  change = (next) => setSpecimen((last) => ({ ...next, id: (last?.id ?? 0) + 1 }));
  return (
    <main className="p-24">
      <div className="w-75">{specimen && <Held key={specimen.id} {...specimen} />}</div>
      <button className="mt-4">Elsewhere</button>
    </main>
  );
}

function Held({ name, props, holds = "value" }: Specimen) {
  const Control = kit[name] as ComponentType<Record<string, unknown>>;
  const [value, setValue] = useState(props[holds]);
  const onChange = (now: unknown) => {
    window.reported.push(now);
    setValue(now);
  };
  return <Control {...FUNCTIONS[name]} {...props} {...{ [holds]: value }} onChange={onChange} />;
}

showPage(<Shelf />);
