/** What takes one step at a press. */
const ONCE = "[data-once], [role=menuitem]";

/**
 * Lets a double click take one step. By its second click another step's button may lie under the pointer: "Approve" of
 * the next stage, or "Stop" after "Send". That one is neither pressed nor given the keyboard. Call it once for a page.
 */
export function setUpDoubleClicks(): void {
  let first: Element | null = null;
  const onMouse = (event: MouseEvent) => {
    const hit = event.target instanceof Element ? event.target.closest(ONCE) : null;
    if (event.detail < 2) first = hit;
    else if (first && hit) {
      event.preventDefault();
      event.stopPropagation();
    }
  };
  addEventListener("mousedown", onMouse, true);
  addEventListener("click", onMouse, true);
}
