/** Tasks that run once at a time for each key: whoever asks for one that is running gets its result. */
export class JoinedTasks<Result> {
  readonly #running = new Map<string, Promise<Result>>();

  run(key: string, task: () => Promise<Result>): Promise<Result> {
    const running = this.#running.get(key) ?? task().finally(() => this.#running.delete(key));
    this.#running.set(key, running);
    return running;
  }
}
