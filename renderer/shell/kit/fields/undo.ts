/**
 * Undo in the page's text fields. The browser's own ends a step whenever an element goes away, wherever on the page
 * that is, so Ctrl+Z would often take back a single letter; and it forgets a field that has left the screen.
 */
type TextField = HTMLInputElement | HTMLTextAreaElement;

interface Moment {
  text: string;
  /** What is selected, or where the caret stands. */
  start: number;
  end: number;
}

/** Input that joins the last step when it goes on where that has ended. */
const TYPING = /^(insertText|insertCompositionText|deleteContent)/;

/** The undo steps of one text. They count as long as the field shows the text that they have led to. */
class TextHistory {
  #past: Moment[] = [];
  #future: Moment[] = [];
  #text = "";
  /** The input that may go on, and where. */
  #last = { type: "", caret: 0 };

  typed(before: Moment, now: Moment, type: string): void {
    if (before.text !== this.#text) this.#past = [];
    const isAtLast = before.start === this.#last.caret && before.end === this.#last.caret;
    const joins = this.#past.length > 0 && type === this.#last.type && isAtLast && TYPING.test(type);
    if (!joins) this.#past.push(before);
    this.#future = [];
    this.#text = now.text;
    this.#last = { type, caret: now.end };
  }

  /** Returns what the field should show, or undefined when there is nothing to undo or redo. */
  step(now: Moment, isRedo: boolean): Moment | undefined {
    const [from, to] = isRedo ? [this.#future, this.#past] : [this.#past, this.#future];
    const next = now.text === this.#text ? from.pop() : undefined;
    if (!next) return undefined;
    to.push(now);
    this.#text = next.text;
    this.#last = { type: "", caret: 0 };
    return next;
  }
}

const histories = new WeakMap<TextField, TextHistory>();
const kept = new WeakMap<object, Map<string, TextHistory>>();

/** Has the steps of a text outlive its field: the next field for the same name of this owner goes on with them. */
export function keepUndo(field: TextField | null, owner: object, name: string): void {
  if (!field) return;
  const own = kept.get(owner) ?? new Map<string, TextHistory>();
  const history = own.get(name) ?? new TextHistory();
  kept.set(owner, own.set(name, history));
  histories.set(field, history);
}

function historyOf(field: TextField): TextHistory {
  const history = histories.get(field) ?? new TextHistory();
  histories.set(field, history);
  return history;
}

/** For every text field of the page, also those to come. */
export function setUpUndo(): void {
  let before: Moment | undefined;
  addEventListener("beforeinput", (event) => {
    const { target, inputType } = event;
    if (!inputType.startsWith("history")) {
      before = isTextField(target) ? momentOf(target) : undefined;
      return;
    }
    // Chosen in the browser's menu. It would change the text that was typed in last, wherever the keyboard is now.
    const field = document.activeElement;
    if (field !== target || isTextField(field)) event.preventDefault();
    if (isTextField(field)) step(field, inputType === "historyRedo");
  });
  const onInput = (event: Event) => {
    const { target, inputType } = event as InputEvent;
    if (before && isTextField(target)) historyOf(target).typed(before, momentOf(target), inputType);
    before = undefined;
  };
  // Ahead of whoever changes the field in answer.
  addEventListener("input", onInput, { capture: true });
  addEventListener("keydown", (event) => {
    const { key, target, ctrlKey, metaKey, altKey, shiftKey } = event;
    const isRedo = { z: shiftKey, y: true }[key.toLowerCase()];
    if (isRedo === undefined || altKey || !(ctrlKey || metaKey)) return;
    if (event.defaultPrevented || !isTextField(target)) return;
    event.preventDefault();
    step(target, isRedo);
  });
}

/** Inputs without a selection, such as those for numbers, are left to the browser. */
const isTextField = (target: EventTarget | null): target is TextField =>
  (target instanceof HTMLInputElement || target instanceof HTMLTextAreaElement) &&
  target.selectionStart !== null;

const momentOf = ({ value, selectionStart, selectionEnd }: TextField): Moment => ({
  text: value,
  start: selectionStart!,
  end: selectionEnd!,
});

function step(field: TextField, isRedo: boolean): void {
  const next = field.readOnly ? undefined : historyOf(field).step(momentOf(field), isRedo);
  if (!next) return;
  // React overlooks a change that was made through `value`.
  field.setRangeText(next.text, 0, field.value.length);
  field.setSelectionRange(next.start, next.end);
  const inputType = isRedo ? "historyRedo" : "historyUndo";
  field.dispatchEvent(new InputEvent("input", { bubbles: true, inputType }));
}
