import { useState } from "react";
import { Button } from "../controls/button.tsx";
import { Dialog } from "./dialog.tsx";

export interface Confirmation {
  title: string;
  description?: string;
  /** The label of the button that goes ahead. */
  confirm: string;
  /** Nothing is lost for good, so the button doesn't warn. */
  reversible?: boolean;
  /** Reports its own failure: the dialog closes either way. */
  run: () => unknown;
}

/** Asks before something that can't be taken back. `onClose` is where the caller clears its confirmation. */
export function ConfirmDialog({
  confirmation,
  onClose,
}: {
  confirmation: Confirmation | null | undefined;
  onClose: () => void;
}) {
  const [busy, setBusy] = useState(false);
  const confirm = async () => {
    setBusy(true);
    try {
      await confirmation?.run();
    } catch (error) {
      console.error(error);
    } finally {
      setBusy(false);
      onClose();
    }
  };
  return (
    <Dialog
      open={!!confirmation}
      onClose={onClose}
      busy={busy}
      width={420}
      title={confirmation?.title}
      description={confirmation?.description}
      footer={
        <>
          <Button disabled={busy} onClick={onClose}>
            Cancel
          </Button>
          <Button
            variant={confirmation?.reversible ? "solid" : "danger"}
            disabled={busy}
            busy={busy}
            onClick={confirm}
          >
            {confirmation?.confirm}
          </Button>
        </>
      }
    />
  );
}
