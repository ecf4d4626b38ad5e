import { useState } from "react";
import { toastError } from "../overlays/toast.tsx";

/**
 * For a button whose action takes a while, such as importing footage: returns its props. It is busy until the action has
 * ended, and can't be pressed meanwhile. A failure is shown.
 */
export function useBusyAction(action: () => Promise<unknown>) {
  const [busy, setBusy] = useState(false);
  const onClick = () => {
    setBusy(true);
    void action()
      .catch(toastError)
      .finally(() => setBusy(false));
  };
  return { busy, disabled: busy, onClick };
}
