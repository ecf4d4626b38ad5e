/**
 * Some buttons wait for the pointer to be over their row or card, and a finger is nowhere until it presses. So all of
 * them show (`finger:` in the styles) from its first touch until the mouse moves again, and that touch presses none
 * that couldn't be seen. Call it once for a page.
 */
export function setUpFinger(): void {
  const { documentElement: root } = document;
  root.toggleAttribute("data-finger", matchMedia("(pointer: coarse)").matches);
  let unseen: Element[] = [];
  const onPointer = ({ type, pointerType }: PointerEvent) => {
    const isFinger = pointerType === "touch";
    if (type === "pointerdown" && isFinger) {
      const buttons = [...document.querySelectorAll("button")];
      unseen = buttons.filter((button) => !button.checkVisibility({ opacityProperty: true }));
    }
    root.toggleAttribute("data-finger", isFinger);
  };
  const onClick = (event: MouseEvent) => {
    const isFinger = (event as PointerEvent).pointerType === "touch";
    if (!isFinger || !unseen.includes((event.target as Element).closest("button")!)) return;
    event.preventDefault();
    event.stopPropagation();
  };
  addEventListener("pointerdown", onPointer, true);
  addEventListener("pointermove", onPointer, true);
  addEventListener("click", onClick, true);
}
