import { Store } from "./store.ts";

/**
 * What somebody has entered and not sent yet, by what it is for. It outlives the dialog or the tab where it was
 * entered, so that leaving those loses nothing.
 */
export class Drafts<Draft extends object> extends Store<ReadonlyMap<string, Draft>> {
  readonly #empty: Draft;

  constructor(empty: Draft) {
    super(new Map());
    this.#empty = empty;
  }

  update(id: string, change: (now: Draft) => Partial<Draft>): void {
    const now = this.state.get(id) ?? this.#empty;
    this.set(new Map(this.state).set(id, { ...now, ...change(now) }));
  }

  drop(id: string): void {
    this.set(new Map([...this.state].filter(([other]) => other !== id)));
  }
}
