import type { ReactNode } from "react";
import { ToggleField } from "../../kit/index.ts";

export const SectionHeading = ({ title, children }: { title: string; children: ReactNode }) => (
  <header className="mb-6 pr-8">
    <h2 className="font-display text-lg font-semibold">{title}</h2>
    <p className="mt-1 text-base text-pretty text-muted">{children}</p>
  </header>
);

/** Settings that belong together, one below the other. */
export const Card = ({ children }: { children: ReactNode }) => (
  <div className="divide-y divide-line rounded-lg border border-line">{children}</div>
);

interface RowProps {
  label: ReactNode;
  help?: ReactNode;
  /** At the end of the row. */
  control?: ReactNode;
  /** Below the texts, as wide as the card. */
  children?: ReactNode;
}

export const Row = ({ label, help, control, children }: RowProps) => (
  <div className="px-4 py-3.5">
    <div className="flex items-center gap-6">
      <div className="min-w-0 flex-1">
        <div className="text-base font-medium">{label}</div>
        {help && <div className="mt-0.5 text-sm text-pretty text-muted">{help}</div>}
      </div>
      {control}
    </div>
    {children}
  </div>
);

interface SwitchRowProps {
  label: string;
  help: string;
  checked: boolean;
  onChange: (checked: boolean) => void;
}

export const SwitchRow = ({ label, help, checked, onChange }: SwitchRowProps) => (
  <Row
    label={label}
    help={help}
    control={<ToggleField label={label} showState={false} checked={checked} onChange={onChange} />}
  />
);
