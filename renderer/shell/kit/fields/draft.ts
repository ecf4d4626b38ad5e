import { useEffect, useEffectEvent, useRef, useState, type FocusEvent } from "react";

/**
 * Has the field with the keyboard report what is typed in it, as when it is left, while one goes on typing there: the
 * field hears that the keyboard goes from it to itself.
 */
export function reportTyped() {
  const field = document.activeElement;
  field?.dispatchEvent(new FocusEvent("focusout", { bubbles: true, relatedTarget: field }));
}

/** Whether the keyboard only seems to leave the field, which then keeps its text as it is typed. */
export const staysInField = ({ relatedTarget, currentTarget }: FocusEvent) => relatedTarget === currentTarget;

/**
 * The working copy of a text that is reported when its field is left. A new value from outside replaces it. A
 * field that disappears with the keyboard in it counts as left: selecting something else must not lose the edit.
 */
export function useDraft(value: string, onChange: (text: string) => void) {
  const [draft, setDraft] = useState(value);
  const [base, setBase] = useState(value);
  if (value !== base) {
    setBase(value);
    // What was reported may come back without its outer spaces, while one goes on typing after them.
    if (draft.trim() !== value) setDraft(value);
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
    leave: (event: FocusEvent) => {
      report();
      if (staysInField(event)) return;
      inField.current = false;
      setDraft(value);
    },
  };
}

/** Marks a field that takes the next Escape for itself, so that its dialog stays open. */
export const ownEscape = (applies: boolean) => ({ "data-own-escape": applies ? "" : undefined });
