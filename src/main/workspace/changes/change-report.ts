/** A file counts as done when nothing was heard of it for this long. */
const QUIET_MS = 250;
/** After this long, a stream of changes no longer holds back those that are done. */
const LONG_BURST_MS = 2000;

/**
 * Gathers changed paths into one report when the changes pause. A large copy changes its file for minutes:
 * once the others have waited for long enough they are reported without it, and it follows when it is whole.
 */
export class ChangeReport {
  private readonly deliver: (paths: string[]) => void;
  /** Path → when it last changed, in the order of first arrival. */
  private readonly pending = new Map<string, number>();
  private since = 0;
  private timer: NodeJS.Timeout | null = null;

  constructor(deliver: (paths: string[]) => void) {
    this.deliver = deliver;
  }

  add(path: string): void {
    const now = performance.now();
    if (this.pending.size === 0) this.since = now;
    this.pending.set(path, now);
    if (this.timer && now - this.since >= LONG_BURST_MS) return;
    this.wait();
  }

  /** Reports all that has been gathered, without waiting for a pause. */
  flush(): void {
    const paths = [...this.pending.keys()];
    this.drop();
    if (paths.length > 0) this.deliver(paths);
  }

  drop(): void {
    if (this.timer) clearTimeout(this.timer);
    this.timer = null;
    this.pending.clear();
  }

  private wait(): void {
    if (this.timer) clearTimeout(this.timer);
    this.timer = setTimeout(() => this.report(), QUIET_MS);
  }

  private report(): void {
    this.timer = null;
    // Timers may fire a moment early.
    const quietSince = performance.now() - QUIET_MS + 2;
    const done = [...this.pending].filter(([, at]) => at <= quietSince).map(([path]) => path);
    for (const path of done) this.pending.delete(path);
    if (this.pending.size > 0) this.wait();
    if (done.length > 0) this.deliver(done);
  }
}
