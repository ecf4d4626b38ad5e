/*
 * Shows the start screen: actions to open or create a workspace on the left, recent workspaces on
 * the right. Every way of opening goes through `run`, which shares one `busy` flag, so while one
 * is pending the others are disabled. The recent list is fetched once on mount and afterwards
 * replaced by whatever a removal returns. Entry draws one recent workspace and reports clicks back
 * through callbacks.
 */
import { Clapperboard, FolderOpen, FolderPlus, Settings, X } from "lucide-react";
import { useEffect, useId, useState, type ReactNode } from "react";
import type { Listed, RecentWorkspace } from "../../../../src/shared/app/settings.ts";
import { relativeTime } from "../../../../src/shared/base/times.ts";
import type { WorkspaceInfo } from "../../../../src/shared/workspace/files.ts";
import { api } from "../../../api.ts";
import {
  AppLogo,
  AppMenuButton,
  Button,
  classes,
  EmptyState,
  IconButton,
  monoClass,
  toastError,
} from "../../kit/index.ts";

type Recent = Listed<RecentWorkspace>;

/** A main window without a workspace. What opens here arrives by itself: the app then shows its editor. */
export function WelcomeScreen({ onOpenSettings }: { onOpenSettings: () => void }) {
  const [busy, setBusy] = useState(false);
  // Undefined while loading, which draws neither heading nor list; an empty array draws NoRecent.
  // This keeps "No workspaces yet" from flashing up before the answer is there.
  const [recent, setRecent] = useState<Recent[]>();
  useEffect(() => {
    // A list that can't be read is treated as an empty one, without a message, as the actions on
    // the left work without it.
    api.workspace.recent().then(setRecent, () => setRecent([]));
  }, []);

  // Takes a function rather than a promise, so that `busy` is set before the call starts. The
  // result is ignored, so a null is handled just like an opened workspace. A failure becomes a
  // toast, and in both cases the buttons come back.
  const run = async (open: () => Promise<WorkspaceInfo | null>) => {
    setBusy(true);
    try {
      await open();
    } catch (error) {
      toastError(error);
    } finally {
      setBusy(false);
    }
  };
  // Doesn't touch `busy`, so entries can be removed while something opens. The row goes only once
  // the answer arrives; on failure the list stays and a toast tells why.
  const remove = (root: string) => {
    api.workspace.removeRecent(root).then(setRecent, toastError);
  };

  return (
    <main className="grid h-full grid-cols-[minmax(320px,42%)_minmax(0,1fr)]">
      <div className="window-handle pointer-events-none absolute inset-x-0 top-0 h-11" />
      <AppMenuButton corner />
      <section className="flex flex-col justify-center overflow-y-auto px-12 py-14">
        <AppLogo size={44} />
        <h1 className="mt-5 font-display text-2xl font-bold">Ostrel</h1>
        <p className="mt-1.5 max-w-[26ch] text-md text-balance text-muted">
          Explainer videos you can edit, not just generate.
        </p>
        <div className="mt-8 flex max-w-80 flex-col gap-2">
          <ActionRow
            icon={<FolderOpen />}
            label="Open workspace…"
            hint={api.platform === "darwin" ? "⌘O" : "Ctrl O"}
            disabled={busy}
            onClick={() => run(api.workspace.pickAndOpen)}
          />
          <ActionRow
            icon={<FolderPlus />}
            label="New workspace…"
            disabled={busy}
            onClick={() => run(api.workspace.pickAndCreate)}
          />
          <ActionRow icon={<Settings />} label="Account & settings" onClick={onOpenSettings} />
        </div>
      </section>
      <section
        aria-labelledby="recent-workspaces"
        className="flex min-h-0 flex-col justify-center border-l border-line bg-panel px-10 py-14"
      >
        {recent && (
          <h2 id="recent-workspaces" className="px-3 pb-2 text-sm font-medium text-muted">
            Recent workspaces
          </h2>
        )}
        {recent?.length === 0 && <NoRecent />}
        {recent && recent.length > 0 && (
          <ul role="list" className="kit-edges flex max-h-90 flex-col gap-0.5 overflow-y-auto">
            {recent.map((workspace) => (
              <Entry
                key={workspace.root}
                workspace={workspace}
                disabled={busy}
                onOpen={() => run(() => api.workspace.open(workspace.root))}
                onRemove={() => remove(workspace.root)}
              />
            ))}
          </ul>
        )}
      </section>
    </main>
  );
}

interface ActionRowProps {
  icon: ReactNode;
  label: string;
  /**
   * Only drawn at the end of the row; ActionRow attaches no key handler for it.
   */
  hint?: string;
  disabled?: boolean;
  onClick: () => void;
}

/**
 * Everything except label and hint is spread onto Button, so a prop added to ActionRowProps ends
 * up there unless it is taken out here as well.
 */
const ActionRow = ({ label, hint, ...button }: ActionRowProps) => (
  <Button {...button} size="lg" className="w-full justify-start! [&_svg]:text-accent-ink">
    <span className="flex-1 text-left">{label}</span>
    {hint && <span className="text-xs font-normal text-muted">{hint}</span>}
  </Button>
);

const NoRecent = () => (
  <div className="mx-3 rounded-xl border border-dashed border-line-strong">
    <EmptyState icon={<Clapperboard />} title="No workspaces yet">
      A workspace is a folder that holds your videos, components, and assets.
    </EmptyState>
  </div>
);

interface EntryProps {
  workspace: Recent;
  /**
   * Blocks opening only; the remove button ignores it.
   */
  disabled: boolean;
  onOpen: () => void;
  onRemove: () => void;
}

/**
 * An invisible button fills the row, and the texts above it let clicks fall through. The path
 * alone takes pointer events, so that it can be selected, and therefore needs its own click
 * handler: a plain click leaves the selection collapsed and opens the workspace, while dragging
 * across the path selects it and opens nothing. The row's hover style looks for that button as the
 * first child, so it must stay first.
 */
function Entry({ workspace, disabled, onOpen, onRemove }: EntryProps) {
  const { root, name, lastOpenedAt, exists } = workspace;
  // The button has no text of its own and is named through these ids, which must differ from row
  // to row.
  const id = useId();
  // Shared by the button and the path's click handler, as a span can't be disabled and has to
  // check for itself.
  const canOpen = exists && !disabled;
  return (
    <li className="group relative rounded-lg px-3 py-2.5 has-[>button:first-child:not(:disabled):hover]:bg-hover">
      {/* The button lies under the texts, so that the path can be selected. */}
      <button
        type="button"
        aria-labelledby={`${id}-name`}
        aria-describedby={`${id}-path`}
        disabled={!canOpen}
        onClick={onOpen}
        className="absolute inset-0 rounded-lg -outline-offset-2!"
      />
      <div className="pointer-events-none relative flex flex-col gap-0.5">
        <div className="flex items-baseline gap-3">
          <span
            id={`${id}-name`}
            className={classes("min-w-0 flex-1 truncate text-md font-medium", !exists && "text-muted")}
          >
            {name}
          </span>
          <span
            className={classes(
              "shrink-0 text-xs transition-opacity finger:mr-6 group-focus-within:opacity-0 group-hover:opacity-0",
              exists ? "text-muted" : "text-warning-ink",
            )}
          >
            {exists ? relativeTime(lastOpenedAt) : "Missing"}
          </span>
        </div>
        <span
          id={`${id}-path`}
          dir="rtl" // cut at its beginning: the end of a path says more
          className={`${monoClass} pointer-events-auto max-w-fit truncate text-2xs text-muted select-text`}
          onClick={() => canOpen && getSelection()?.isCollapsed && onOpen()}
        >
          <bdi dir="ltr" title={root}>
            {root}
          </bdi>
        </span>
      </div>
      <IconButton
        size="sm"
        label={`Remove ${name} from recent`}
        icon={<X />}
        onClick={onRemove}
        className="absolute! top-2 right-2 text-muted opacity-unhovered group-focus-within:opacity-100 group-hover:opacity-100"
      />
    </li>
  );
}
