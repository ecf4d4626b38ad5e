import { Monitor, Moon, Sun } from "lucide-react";
import { useEffect, useState } from "react";
import { DEFAULT_SETTINGS, type AppSettings } from "../../../../src/shared/app/settings.ts";
import { api } from "../../../api.ts";
import { Choice, Choices, useTheme, type ThemePreference } from "../../kit/index.ts";
import { Card, SectionHeading, SwitchRow } from "./layout.tsx";
import { UpdatesBlock } from "./updates-block.tsx";

const THEMES = [
  { value: "system", label: "System", icon: <Monitor /> },
  { value: "light", label: "Light", icon: <Sun /> },
  { value: "dark", label: "Dark", icon: <Moon /> },
] as const;

const SWITCHES = [
  {
    field: "reopenLastWorkspace",
    label: "Reopen last workspace on launch",
    help: "Skip the Welcome screen and pick up where you left off.",
  },
  {
    field: "suggestNextSteps",
    label: "Suggest next steps in the chat",
    help: "After each reply, a small, fast model suggests what to do next. Off means none are generated.",
  },
  {
    field: "compactTimelines",
    label: "Minimise timeline tracks by default",
    help: "Open timelines with every track as a short strip. A video you have expanded or minimised keeps its own choice.",
  },
] as const;

export function GeneralSection() {
  const { preference, setPreference } = useTheme();
  const [settings, setSettings] = useState<Readonly<AppSettings>>(DEFAULT_SETTINGS);
  useEffect(() => {
    api.app.getSettings().then(setSettings, () => {});
  }, []);
  const change = (patch: Partial<AppSettings>) => {
    api.app.updateSettings(patch).then(setSettings, () => {});
  };
  return (
    <>
      <SectionHeading title="General">Appearance, startup behaviour and updates.</SectionHeading>
      <div className="flex flex-col gap-4">
        <div>
          <h3 className="mb-2 text-base font-medium">Theme</h3>
          <Choices<ThemePreference>
            label="Theme"
            value={preference}
            onChange={setPreference}
            className="grid grid-cols-3 gap-2"
          >
            {THEMES.map(({ value, label, icon }) => (
              <Choice
                key={value}
                value={value}
                className="flex h-10 items-center justify-center gap-2 text-base font-medium [&_svg]:size-4 aria-checked:text-accent-ink"
              >
                {icon}
                {label}
              </Choice>
            ))}
          </Choices>
        </div>
        <Card>
          {SWITCHES.map(({ field, label, help }) => (
            <SwitchRow
              key={field}
              label={label}
              help={help}
              checked={settings[field]}
              onChange={(checked) => change({ [field]: checked })}
            />
          ))}
        </Card>
        <UpdatesBlock
          checkAutomatically={settings.checkForUpdates}
          onCheckAutomaticallyChange={(checkForUpdates) => change({ checkForUpdates })}
        />
      </div>
    </>
  );
}
