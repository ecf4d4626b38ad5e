import { useState } from "react";
import { SECTIONS, type SettingsSection } from "../open-settings.ts";
import { classes, Dialog } from "../../kit/index.ts";
import { AccountSection } from "./account-section.tsx";
import { AgentsSection } from "./agents-section.tsx";
import { GeneralSection } from "./general-section.tsx";

interface AppSettingsDialogProps {
  open: boolean;
  /** Reports that the person closes it. */
  onOpenChange: (open: boolean) => void;
  initialSection?: SettingsSection;
}

const CONTENTS = { account: AccountSection, general: GeneralSection, agents: AgentsSection };

export function AppSettingsDialog({
  open,
  onOpenChange,
  initialSection = "account",
}: AppSettingsDialogProps) {
  const [section, setSection] = useState(initialSection);
  // Each opening and each request for another section shows it. The same request again leaves the person's choice.
  const [request, setRequest] = useState({ open, initialSection });
  if (request.open !== open || request.initialSection !== initialSection) {
    setRequest({ open, initialSection });
    if (open) setSection(initialSection);
  }
  const Section = CONTENTS[section];
  return (
    <Dialog
      flush
      hideTitle
      focus="dialog"
      open={open}
      onClose={() => onOpenChange(false)}
      title="Settings"
      width={900}
      height={680}
    >
      <div className="flex h-full">
        <nav
          aria-label="Settings"
          className="flex w-[180px] shrink-0 flex-col gap-0.5 border-r border-line bg-panel p-3"
        >
          <p aria-hidden className="px-2.5 pt-2 pb-2.5 text-xs font-medium text-muted">
            Settings
          </p>
          {SECTIONS.map(({ id, label }) => (
            <button
              key={id}
              type="button"
              aria-current={id === section ? "page" : undefined}
              onClick={() => setSection(id)}
              className={classes(
                "min-h-8 rounded-md px-2.5 text-left text-sm transition-colors",
                id === section ? "bg-press font-medium text-ink" : "text-muted hover:bg-hover hover:text-ink",
              )}
            >
              {label}
            </button>
          ))}
        </nav>
        <div key={section} className="kit-edges min-w-0 flex-1 overflow-y-auto px-8 pt-7 pb-8">
          <Section />
        </div>
      </div>
    </Dialog>
  );
}
