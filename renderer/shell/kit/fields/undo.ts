/** Makes the browser's undo what a person expects of it, for every text of the page. Call it before the first one. */
export function setUpUndo(): void {
  // Where the keyboard is in no text, or in one without a change, undo would change the text that was typed in last.
  addEventListener("beforeinput", (event) => {
    if (event.inputType.startsWith("history") && event.target !== document.activeElement)
      event.preventDefault();
  });

  // React writes a text area's text into `defaultValue` too, at each key, and so ends the browser's undo step: Ctrl+Z
  // would take back one letter at a time. Only the first text is needed there.
  const { get, set } = Object.getOwnPropertyDescriptor(HTMLTextAreaElement.prototype, "defaultValue")!;
  Object.defineProperty(HTMLTextAreaElement.prototype, "defaultValue", {
    get,
    set(this: HTMLTextAreaElement, text: string) {
      if (!this.isConnected) set!.call(this, text);
    },
  });
}
