import { AppLogo, Centered } from "../shell/kit/index.ts";

/** Beside the tabs, for as long as the workspace is open. */
export const AssistantPanel = () => (
  <aside aria-label="Assistant" className="flex h-full flex-col bg-panel">
    <header className="flex h-11 shrink-0 items-center border-b border-line px-4">
      <AppLogo size={22} wordmark />
    </header>
    <Centered>The assistant isn't ready yet.</Centered>
  </aside>
);
