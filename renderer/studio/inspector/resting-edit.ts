import { useEffect, useState } from "react";
import { Store, useStore } from "../../store.ts";
import type { InspectorProps } from "../inputs.ts";

/** How long a control must rest before its change is handed on. Milliseconds. */
const COMMIT_DELAY_MS = 250;

type HandOn<Values> = (changes: Partial<Values>) => void;

/**
 * Changes of controls that move through many values on their way, such as dials. They are shown at once, as this
 * store's state, and handed on together when the controls have come to rest.
 */
class RestingEdit<Values extends object> extends Store<Partial<Values> | null> {
  #timer: ReturnType<typeof setTimeout> | undefined;
  #handOn: HandOn<Values> = () => {};

  constructor() {
    super(null);
  }

  change(values: Partial<Values>, handOn: HandOn<Values>): void {
    this.set({ ...this.state, ...values });
    this.#handOn = handOn;
    clearTimeout(this.#timer);
    this.#timer = setTimeout(this.settle, COMMIT_DELAY_MS);
  }

  /** Hands on what is under way, if anything. */
  readonly settle = (): void => {
    clearTimeout(this.#timer);
    const changes = this.state;
    if (!changes) return;
    this.set(null);
    this.#handOn(changes);
  };
}

/** It settles when its section goes away, and when the editor needs every edit, as before an undo. */
export function useRestingEdit<Values extends object>(
  handOn: HandOn<Values>,
  onSettle: InspectorProps["onSettle"],
) {
  const [edit] = useState(() => new RestingEdit<Values>());
  useEffect(() => onSettle(edit.settle), [edit, onSettle]);
  useEffect(() => edit.settle, [edit]);
  return {
    /** What isn't handed on yet. */
    changes: useStore(edit),
    change: (values: Partial<Values>) => edit.change(values, handOn),
    /** Hands them on at once, with what else is under way. */
    changeNow: (values: Partial<Values>) => {
      edit.change(values, handOn);
      edit.settle();
    },
    settle: edit.settle,
  };
}
