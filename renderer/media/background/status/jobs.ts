import { resolveBackground, type BackgroundEffect } from "../../../../src/shared/background.ts";
import type { Api } from "../../../../src/shared/bridge/index.ts";
import type { BackgroundStatus } from "../../../../src/shared/media/background-jobs.ts";
import { Store } from "../../../store.ts";

export type StatusBridge = Pick<Api["background"], "status" | "statuses" | "onStatus">;

/** By footage path. */
export type FootageStatuses = ReadonlyMap<string, BackgroundStatus>;

const isRunning = ({ state }: BackgroundStatus) => !["ready", "error", "cancelled"].includes(state);

export const percentOf = ({ progress }: BackgroundStatus) => Math.round(progress * 100);

/** Describes the first of these footage files that is being processed; null when none is. */
export function processingText(paths: readonly string[], statuses: FootageStatuses): string | null {
  const status = paths.map((path) => statuses.get(path)).find((status) => status && isRunning(status));
  if (!status) return null;
  const text = status.message || "Processing background…";
  return status.progress > 0 ? `${text} ${percentOf(status)}%` : text;
}

/** Every window gets the statuses of all workspaces, and those of motion previews with them. */
const isCompositeIn = (root: string, status: BackgroundStatus) => status.root === root && !status.preview;

export interface FollowedJob {
  /** The workspace's folder. */
  root: string;
  src: string | null;
  effect: BackgroundEffect | null;
}

/**
 * The status of one footage file under one effect, null while there is no such job. Events name their job by a key
 * that only the process can work out, so until an answer has told it, every event of the footage asks again.
 */
export class JobFollower extends Store<BackgroundStatus | null> {
  readonly #bridge: StatusBridge;
  readonly #job: FollowedJob;

  constructor(bridge: StatusBridge, job: FollowedJob) {
    super(null);
    this.#bridge = bridge;
    this.#job = job;
  }

  /** Returns what stops it. */
  start(): () => void {
    const { root, src, effect } = this.#job;
    if (!src || !resolveBackground(effect)) return () => {};
    let key = "";
    /** For each unanswered request, oldest first: the last event of every key since it was sent. */
    const pending: Map<string, BackgroundStatus>[] = [];

    const ask = () => {
      const eventsSince = new Map<string, BackgroundStatus>();
      pending.push(eventsSince);
      const take = (answer: BackgroundStatus | null) => {
        // This answer outdates those of earlier requests.
        const outdated = pending.splice(0, pending.indexOf(eventsSince) + 1);
        if (outdated.length === 0) return;
        key = answer?.key ?? "";
        this.set(eventsSince.get(key) ?? answer);
      };
      const forget = () => pending.includes(eventsSince) && pending.splice(pending.indexOf(eventsSince), 1);
      this.#bridge.status(src, effect).then(take, forget);
    };

    const unsubscribe = this.#bridge.onStatus((status) => {
      if (!isCompositeIn(root, status) || status.src !== src) return;
      for (const eventsSince of pending) eventsSince.set(status.key, status);
      if (!key) ask();
      else if (status.key === key) this.set(status);
    });
    ask();
    return () => {
      pending.length = 0;
      unsubscribe();
    };
  }
}

/** For each footage file of a workspace, the status of whichever job reported last. */
export class WorkspaceJobs extends Store<FootageStatuses> {
  readonly #bridge: StatusBridge;
  readonly #root: string;
  readonly #followsProgress: boolean;

  /** Without `progress`, a status stays until one in another state comes. */
  constructor(bridge: StatusBridge, root: string, { progress = true } = {}) {
    super(new Map());
    this.#bridge = bridge;
    this.#root = root;
    this.#followsProgress = progress;
  }

  /** Returns what stops it. */
  start(): () => void {
    let isStopped = false;
    const isOwn = (status: BackgroundStatus) => isCompositeIn(this.#root, status);
    const unsubscribe = this.#bridge.onStatus((status) => {
      const isNews = this.#followsProgress || this.state.get(status.src)?.state !== status.state;
      if (isOwn(status) && isNews) this.set(new Map(this.state).set(status.src, status));
    });
    this.#bridge.statuses().then(
      (all) => {
        const listed = all.filter(isOwn).map((status) => [status.src, status] as const);
        // Events that came meanwhile are newer than the list.
        if (!isStopped) this.set(new Map([...listed, ...this.state]));
      },
      () => {},
    );
    return () => {
      isStopped = true;
      unsubscribe();
    };
  }
}
