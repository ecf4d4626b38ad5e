import type { MenuItem } from "../../platform/contract.ts";
import type { Listed, RecentExport, RecentWorkspace } from "../../shared/app/settings.ts";
import { appState } from "../workspace/index.ts";
import type { Shell } from "./shell.ts";

const SEPARATOR: MenuItem = { separator: true };

const REVEAL_LABELS: Partial<Record<NodeJS.Platform, string>> = {
  darwin: "Reveal in Finder",
  win32: "Show in File Explorer",
};

const LEGAL_PAGES = [
  ["Terms and Conditions", "/terms"],
  ["Privacy Policy", "/privacy"],
  ["AI Usage Policy", "/ai-usage"],
] as const;

export interface MenuSources {
  updateMenuItem: () => MenuItem;
  openPublicPage: (path: string) => Promise<void>;
}

/** Returns the function that builds the menu anew. Of several builds at once only the last one shows. */
export function createMenuBuilder(shell: Shell, sources: MenuSources): () => Promise<void> {
  let menuGeneration = 0;
  return async function buildMenu() {
    const generation = ++menuGeneration;
    const [recent, exports] = await Promise.all([appState.listRecent(), appState.listExports()]);
    if (generation !== menuGeneration) return;
    shell.desktop.menu.set(menuTemplate(shell, sources, { recent, exports }));
  };
}

function menuTemplate(
  { desktop, windows, workspaces }: Shell,
  { updateMenuItem, openPublicPage }: MenuSources,
  lists: { recent: Listed<RecentWorkspace>[]; exports: Listed<RecentExport>[] },
): MenuItem[] {
  const isMac = process.platform === "darwin";

  const about: MenuItem = { label: "About Ostrel", choose: () => windows.openAboutWindow() };
  const settings: MenuItem = {
    label: "Settings…",
    key: "Mod+,",
    choose: () => windows.askPage(windows.menuWindow({ focus: true }), "app:openSettings"),
  };
  const prompt = (create: boolean) => () =>
    void workspaces
      .promptOpenWorkspace(windows.menuWindow({ focus: true }), { create })
      .catch(workspaces.reportFailure);
  const revealWorkspace = () => {
    const workspace = workspaces.workspaceOfWindow(windows.menuWindow({ focus: false }));
    if (workspace) report(desktop.opener.reveal(workspace.root));
  };

  const app: MenuItem = {
    label: desktop.app.name,
    submenu: [
      about,
      updateMenuItem(),
      SEPARATOR,
      settings,
      SEPARATOR,
      { role: "services" },
      SEPARATOR,
      { role: "hide" },
      { role: "hideOthers" },
      { role: "showAll" },
      SEPARATOR,
      { role: "quit" },
    ],
  };
  const file: MenuItem = {
    label: "File",
    submenu: [
      { label: "New Window", key: "Mod+Shift+N", choose: () => void windows.createAppWindow() },
      SEPARATOR,
      { label: "New Workspace…", choose: prompt(true) },
      { label: "Open Workspace…", key: "Mod+O", choose: prompt(false) },
      { label: "Open Recent", submenu: orNone(recentItems(lists.recent), "No recent workspaces") },
      { label: "Recent Exports", submenu: orNone(exportItems(lists.exports), "No recent exports") },
      SEPARATOR,
      {
        label: REVEAL_LABELS[process.platform] ?? "Show in Folder",
        key: "Alt+Mod+R",
        choose: revealWorkspace,
      },
      SEPARATOR,
      {
        label: "Close Workspace",
        choose: () => report(workspaces.closeWorkspaceInWindow(windows.menuWindow({ focus: true }))),
      },
      ...(isMac ? [] : [SEPARATOR, settings, SEPARATOR, { role: "quit" } as const]),
    ],
  };
  const view: MenuItem = {
    label: "View",
    submenu: [
      {
        label: "Prompts and Actions…",
        key: "Mod+K",
        choose: () => windows.askPage(windows.menuWindow({ focus: true }), "app:commandMenu"),
      },
      SEPARATOR,
      { role: "reload" },
      { role: "toggleDevTools" },
      SEPARATOR,
      { role: "actualSize" },
      { role: "zoomIn" },
      { role: "zoomOut" },
      SEPARATOR,
      { role: "toggleFullScreen" },
    ],
  };
  const legal: MenuItem = {
    label: "Legal",
    submenu: LEGAL_PAGES.map(([label, path]) => ({
      label,
      choose: () => void openPublicPage(path).catch((error) => console.error(`Couldn't open ${path}`, error)),
    })),
  };
  const help: MenuItem = { label: "Help", submenu: [updateMenuItem(), SEPARATOR, about] };

  return [
    ...(isMac ? [app] : []),
    file,
    { role: "editMenu" },
    view,
    { role: "windowMenu" },
    legal,
    ...(isMac ? [] : [help]),
  ];

  function recentItems(recent: Listed<RecentWorkspace>[]): MenuItem[] {
    return recent
      .filter(({ exists }) => exists)
      .map(({ name, root }) => ({
        label: name,
        detail: root,
        choose: () => void workspaces.openWorkspaceFromPath(root).catch(workspaces.reportFailure),
      }));
  }

  function exportItems(exports: Listed<RecentExport>[]): MenuItem[] {
    return exports.map(({ title, format, path, exists }) => ({
      label: `${title} · ${format}${exists ? "" : " (missing)"}`,
      detail: path,
      enabled: exists,
      choose: () => report(desktop.opener.reveal(path)),
    }));
  }
}

const orNone = (items: MenuItem[], label: string): MenuItem[] =>
  items.length > 0 ? items : [{ label, enabled: false }];

/** Nobody waits for what a menu item starts. */
function report(work: Promise<unknown>): void {
  work.catch((error) => console.error("[menu]", error));
}
