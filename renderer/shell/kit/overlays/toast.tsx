import type { ReactNode } from "react";
import { toast as control, Toaster as Control } from "sonner";
import { ipcErrorMessage } from "../../../api.ts";
import { useTheme } from "../controls/theme.tsx";

export interface NoticeOptions {
  /** A place of its own: a newer notice there takes over an older one. */
  id?: string;
  description?: ReactNode;
  /** In milliseconds; infinite for what waits until somebody answers. */
  duration?: number;
  action?: NoticeButton;
  cancel?: NoticeButton;
}
interface NoticeButton {
  label: string;
  /** The notice goes away afterwards. */
  onClick: () => void;
}

/**
 * What stands in each place, by the id that the library knows it by. A notice that is going away would take along
 * whatever is shown under the same id, such as that a second try has failed like the first.
 */
const standing = new Map<string, number | string>();
let count = 0;

/** An error takes longer to read than that something went well. */
const ERROR_MS = 10_000;

const notify =
  (show: typeof control.success, usual: NoticeOptions = {}) =>
  (title: ReactNode, { id: place = "", action, cancel, ...look }: NoticeOptions = {}) => {
    const id = standing.get(place) ?? ++count;
    if (place) standing.set(place, id);
    const leave = () => {
      if (standing.get(place) === id) standing.delete(place);
    };
    const button = (pressed: NoticeButton | undefined) =>
      pressed && {
        label: pressed.label,
        onClick: () => {
          leave();
          pressed.onClick();
        },
      };
    const ways = { action: button(action), cancel: button(cancel), onDismiss: leave, onAutoClose: leave };
    return show(title, { ...usual, ...look, ...ways, id });
  };

/** Notices. `dismiss` takes what showing one returned, or the `id` that it was given. */
export const toast = Object.assign(notify(control), {
  success: notify(control.success),
  error: notify(control.error, { duration: ERROR_MS }),
  /** Stays until another notice takes its place. */
  loading: notify(control.loading),
  dismiss(notice: number | string): void {
    const id = standing.get(String(notice));
    standing.delete(String(notice));
    control.dismiss(id ?? notice);
  },
});

/** Shows what was thrown, or the fallback when that has no message. */
export function toastError(error: unknown, fallback = ""): undefined {
  toast.error(ipcErrorMessage(error) || fallback);
}

/** Where notices appear, bottom right. Every page has one. */
export function Toaster() {
  const { resolved } = useTheme();
  return (
    <Control
      theme={resolved}
      position="bottom-right"
      offset={16}
      gap={8}
      closeButton
      // One above the other, and none behind: an error mustn't be covered by the success that follows it.
      expand
      visibleToasts={8}
      toastOptions={{ classNames: { toast: "kit-toast", description: "kit-toast-description" } }}
    />
  );
}
