import { useEffect, useEffectEvent, useRef, useState } from "react";

/**
 * The working copy of a text that is reported when its field is left. A new value from outside replaces it. A
 * field that disappears with the keyboard in it counts as left: selecting something else must not lose the edit.
 */
export function useDraft(value: string, onChange: (text: string) => void) {
  const [draft, setDraft] = useState(value);
  const [base, setBase] = useState(value);
  if (value !== base) {
    setBase(value);
    setDraft(value);
  }
  const inField = useRef(false);
  const report = () => {
    if (draft !== value) onChange(draft);
  };
  const disappear = useEffectEvent(() => {
    if (inField.current) report();
  });
  useEffect(() => () => disappear(), []);

  return {
    draft,
    setDraft,
    edited: draft !== value,
    revert: () => setDraft(value),
    enter: () => {
      inField.current = true;
    },
    leave: () => {
      inField.current = false;
      report();
    },
  };
}

/** Marks a field that takes the next Escape for itself, so that its dialog stays open. */
export const ownEscape = (applies: boolean) => ({ "data-own-escape": applies ? "" : undefined });
