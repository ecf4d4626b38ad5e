/** The sections of the settings, in their order. */
export const SECTIONS = [
  { id: "account", label: "Account" },
  { id: "general", label: "General" },
  { id: "agents", label: "AI agents" },
] as const;
export type SettingsSection = (typeof SECTIONS)[number]["id"];

export const isSettingsSection = (value: unknown): value is SettingsSection =>
  SECTIONS.some(({ id }) => id === value);

export const OPEN_SETTINGS_EVENT = "qx:open-settings";

/** From any view of the page. Without a section the account is shown. */
export const openSettings = (section?: SettingsSection) =>
  void dispatchEvent(new CustomEvent(OPEN_SETTINGS_EVENT, { detail: section }));
