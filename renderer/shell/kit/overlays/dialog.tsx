import { X } from "lucide-react";
import { Dialog as Control } from "radix-ui";
import { useRef, useState, type ReactNode, type RefObject } from "react";
import { IconButton } from "../controls/button.tsx";
import { classes } from "../dom/classes.ts";
import { ABOVE_SCREEN, OWN_EVENTS } from "../dom/events.ts";
import { giveFocusBack } from "../dom/focus.ts";

export interface DialogProps {
  open: boolean;
  /** Asked for by Escape, a click outside and the close button. */
  onClose: () => void;
  title: ReactNode;
  /** The title is there for assistive technology only. */
  hideTitle?: boolean;
  description?: ReactNode;
  /** In pixels; a smaller window makes it smaller. */
  width?: number;
  /** In pixels, for a dialog whose content changes; without it the content decides. */
  height?: number;
  /** Its top stays where it is when the content grows, so that nothing moves under the pointer. */
  fixedTop?: boolean;
  /** How much of the window's width and height always stays free: pixels, or a CSS length. */
  margin?: { x: number | string; y: number | string };
  /** Can't be closed for the moment. */
  busy?: boolean;
  /** Has no way out but its own buttons. */
  required?: boolean;
  /** What gets the keyboard first: the first control, the dialog itself, or this element. */
  focus?: "first" | "dialog" | RefObject<HTMLElement | null>;
  /** Controls in the header, in place of the close button. */
  actions?: ReactNode;
  /** Buttons at the end; the one that goes on comes last. */
  footer?: ReactNode;
  /** The content brings its own space, as with a list of sections beside a panel. */
  flush?: boolean;
  children?: ReactNode;
}

export function Dialog(props: DialogProps) {
  const { open, onClose } = props;
  const { title, hideTitle, description, actions, footer, flush, children, ...looks } = useWhileOpen(props);
  const { width = 480, height, fixedTop, margin = { x: 32, y: 48 } } = looks;
  const { busy, required, focus = "first" } = looks;
  const stay = (event: Event) => {
    const { target } = event;
    const forField = target instanceof Element && target.closest("[data-own-escape]") !== null;
    if (busy || required || forField) event.preventDefault();
  };
  const hadFocus = useRef(false);
  const giveFocus = (event: Event) => {
    hadFocus.current = document.activeElement !== document.body;
    if (focus === "first") return;
    event.preventDefault();
    (focus === "dialog" ? (event.currentTarget as HTMLElement) : focus.current)?.focus();
  };
  const returnFocus = (event: Event) => {
    event.preventDefault();
    if (hadFocus.current) giveFocusBack(event.target as HTMLElement);
  };
  return (
    <Control.Root open={open} onOpenChange={(wanted) => !wanted && !busy && !required && onClose()}>
      <Control.Portal>
        <Control.Overlay {...OWN_EVENTS} className="kit-fade fixed inset-0 z-40 bg-scrim" />
        <Control.Content
          {...OWN_EVENTS}
          {...ABOVE_SCREEN}
          {...(!description && { "aria-describedby": undefined })}
          onEscapeKeyDown={stay}
          onInteractOutside={keepForNotices}
          onOpenAutoFocus={giveFocus}
          onCloseAutoFocus={returnFocus}
          style={{
            width: `min(${width}px, 100vw - ${cssLength(margin.x)})`,
            height: height && `min(${height}px, 100vh - ${cssLength(margin.y)})`,
          }}
          className={classes(
            "kit-dialog fixed inset-0 z-40 m-auto flex h-fit flex-col overflow-hidden rounded-xl bg-raised text-ink shadow-dialog outline-none",
            fixedTop ? "mt-[10vh] max-h-[calc(90vh-24px)]" : "max-h-[calc(100vh-48px)]",
          )}
        >
          <header className={hideTitle ? "sr-only" : classes("flex gap-4 px-6 pt-5", !actions && "pr-14")}>
            <div className="min-w-0 flex-1">
              <Control.Title className="font-display text-lg font-semibold">{title}</Control.Title>
              {description && (
                <Control.Description className="mt-1 text-base text-muted">{description}</Control.Description>
              )}
            </div>
            {actions && <div className="flex items-start gap-1">{actions}</div>}
          </header>
          {children !== undefined && (
            <div
              // From its last control the keyboard comes back to the first without scrolling there.
              onFocus={({ target }) => target.scrollIntoView({ block: "nearest" })}
              className={classes("min-h-0 flex-1 overflow-y-auto", !flush && "kit-edges px-6 pt-4 pb-1")}
            >
              {children}
            </div>
          )}
          {footer && <footer className="flex items-center justify-end gap-2 px-6 pt-4 pb-5">{footer}</footer>}
          {!required && !actions && (
            <Control.Close asChild>
              <IconButton
                label="Close"
                icon={<X />}
                disabled={busy}
                tooltip=""
                className="absolute top-3.5 right-3.5 text-muted"
              />
            </Control.Close>
          )}
        </Control.Content>
      </Control.Portal>
    </Control.Root>
  );
}

const cssLength = (length: number | string) => (typeof length === "number" ? `${length}px` : length);

/** While a dialog goes away it shows what it showed last, whatever its caller has moved on to. */
function useWhileOpen(props: DialogProps): DialogProps {
  const [shown, setShown] = useState(props);
  if (props.open && props !== shown) setShown(props);
  return props.open ? props : shown;
}

/** Notices lie above dialogs, and pressing one isn't a press beside the dialog. */
function keepForNotices(event: Event) {
  const { target } = event;
  if (target instanceof Element && target.closest("[data-sonner-toaster]")) event.preventDefault();
}
