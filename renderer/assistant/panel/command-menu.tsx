import { ArrowRight, History, Settings, SquarePen } from "lucide-react";
import { STAGES } from "../../../src/shared/workspace/workflow.ts";
import { api } from "../../api.ts";
import { openSettings } from "../../shell/app/open-settings.ts";
import { CommandDialog, type Command } from "../../shell/kit/index.ts";
import { SUPPORT_TABS, tabLock, useWorkspace } from "../../shell/workspace/index.ts";
import { PROMPT_LIBRARY } from "./prompts.ts";

const TAB_LABELS = { components: "Components", assets: "Assets", settings: "Settings" };
const TABS = [...STAGES, ...SUPPORT_TABS.map((id) => ({ id, label: TAB_LABELS[id] }))];

interface CommandMenuProps {
  open: boolean;
  onOpenChange: (open: boolean) => void;
  onPrompt: (prompt: string) => void;
  onNewChat: () => void;
  onHistory: () => void;
}

export function CommandMenu({ open, onOpenChange, onPrompt, onNewChat, onHistory }: CommandMenuProps) {
  const { tab, setTab, workflow } = useWorkspace();
  const prompts = (suggested: boolean) =>
    PROMPT_LIBRARY.filter((entry) => (entry.tab === tab) === suggested).map(
      ({ label, prompt, icon: Icon }): Command => ({
        label,
        detail: prompt,
        icon: <Icon />,
        run: () => onPrompt(prompt),
      }),
    );
  const actions: Command[] = [
    { label: "New chat", icon: <SquarePen />, run: onNewChat },
    { label: "Chat history", icon: <History />, run: onHistory },
    ...TABS.map(({ id, label }) => ({
      label: `Go to ${label}`,
      icon: <ArrowRight />,
      run: () => setTab(id),
      ...(tabLock(id, workflow) && { disabled: true, hint: "Locked" }),
    })),
    {
      label: "App settings",
      icon: <Settings />,
      hint: api.platform === "darwin" ? "⌘," : "Ctrl+,",
      run: () => openSettings(),
    },
  ];
  return (
    <CommandDialog
      open={open}
      onClose={() => onOpenChange(false)}
      title="Prompts and actions"
      description="Start from a prompt, or jump somewhere in the app"
      placeholder="Search prompts and actions…"
      empty="Nothing matches. Press Esc and type your own request."
      groups={[
        { heading: "Suggested here", commands: prompts(true) },
        { heading: "Prompts", commands: prompts(false) },
        { heading: "Actions", commands: actions, separated: true },
      ]}
    />
  );
}
