/** What takes one step at a press. */
const ONCE = "[data-once], [role=menuitem]";

/**
 * Lets a double click take one step. By its second click something else may lie under the pointer: "Approve" of the next
 * stage, or "Stop" after "Send". That is neither pressed nor given the keyboard. Call it once for a page.
 */
export function setUpDoubleClicks(): void {
  let isStep = false;
  const onMouse = (event: MouseEvent) => {
    if (event.detail < 2) isStep = event.target instanceof Element && event.target.closest(ONCE) !== null;
    else if (isStep) {
      event.preventDefault();
      event.stopPropagation();
    }
  };
  addEventListener("mousedown", onMouse, true);
  addEventListener("click", onMouse, true);
}
