import { createContext, use, useEffect, useEffectEvent, useState, type ReactNode } from "react";
import type { WorkspaceChange, WorkspaceInfo } from "../../../src/shared/workspace/files.ts";
import { ipcErrorMessage } from "../../api.ts";
import { useStore } from "../../store.ts";
import { OpenWorkspace } from "./open-workspace.ts";
import type { RecordFile, RecordState, SyncedRecord } from "./records/synced-record.ts";

const Current = createContext<OpenWorkspace | null>(null);

/** Around the screens of one workspace; another one needs another provider. */
export function WorkspaceProvider({ info, children }: { info: WorkspaceInfo; children: ReactNode }) {
  const [workspace] = useState(() => new OpenWorkspace(info));
  useEffect(() => workspace.start(), [workspace]);
  return <Current value={workspace}>{children}</Current>;
}

function useOpenWorkspace(): OpenWorkspace {
  const workspace = use(Current);
  if (!workspace) throw new Error("useWorkspace must be used inside WorkspaceProvider");
  return workspace;
}

/** What the workspace's screens share, and what they can do with it. */
export function useWorkspace() {
  const workspace = useOpenWorkspace();
  const { setActiveVideo, createVideo, approveStage, setTab, setCreateDialogOpen, refresh, onChange } =
    workspace;
  return {
    ...useStore(workspace),
    ...{ setActiveVideo, createVideo, approveStage, setTab, setCreateDialogOpen, refresh, onChange },
    reloadReviews: workspace.reloadReviews,
    records: workspace.records,
  };
}

/** For the workspace's screen: what an agent asks for while somebody signs in waits until it is there. */
export function useApprovalRequests(): void {
  const workspace = useOpenWorkspace();
  useEffect(() => workspace.showApprovalRequests(), [workspace]);
}

/** Subscribes to changes of the workspace's files. */
export function useWorkspaceChange(onChange: (change: WorkspaceChange) => void): void {
  const workspace = useOpenWorkspace();
  const listener = useEffectEvent(onChange);
  useEffect(() => workspace.onChange((change) => listener(change)), [workspace]);
}

interface Answer<Data> {
  /** The last answer; it stays while a newer one is on its way, and when that fails. */
  data?: Data;
  error: string | null;
}

/** Something that is fetched again whenever the workspace or one of `deps` changes. */
export function useWorkspaceQuery<Data>(
  fetcher: () => Promise<Data>,
  deps: readonly unknown[],
): Answer<Data> & { loading: boolean; reload: () => void } {
  const { revision } = useStore(useOpenWorkspace());
  const [reloads, setReloads] = useState(0);
  const [{ answeredRun, ...answer }, setAnswer] = useState<Answer<Data> & { answeredRun?: unknown[] }>({
    error: null,
  });
  // What an answer depends on; each change of it is a run of its own.
  const wanted = [revision, reloads, ...deps];
  const [run, setRun] = useState(wanted);
  if (wanted.some((value, index) => !Object.is(value, run[index]))) setRun(wanted);
  const fetchNow = useEffectEvent(() => fetcher());

  useEffect(() => {
    let isNewest = true;
    fetchNow().then(
      (data) => isNewest && setAnswer({ data, error: null, answeredRun: run }),
      (error: unknown) =>
        isNewest && setAnswer((now) => ({ ...now, error: ipcErrorMessage(error), answeredRun: run })),
    );
    return () => {
      isNewest = false;
    };
  }, [run]);

  return { ...answer, loading: answeredRun !== run, reload: () => setReloads((count) => count + 1) };
}

/** The working copy of a file that this screen edits, and how it stands. */
export function useSyncedRecord<Value extends object>(
  file: RecordFile<Value>,
): RecordState<Value> & { record: SyncedRecord<Value> } {
  const { records } = useOpenWorkspace();
  const [record] = useState(() => records.find(file));
  useEffect(() => {
    void record.refresh();
    return () => void record.leave();
  }, [record]);
  return { ...useStore(record), record };
}
