import { useEffect, useId, useRef, useState } from "react";
import { MAX_NAME_LENGTH, type CleanupPreset } from "../../../src/shared/narration/presets.ts";
import { Button, Dialog, Input } from "../../shell/kit/index.ts";

export interface NameRequest {
  /** The preset to rename; without one, the settings are saved. */
  rename?: CleanupPreset;
  /** The person's own preset that the settings may replace. */
  update?: CleanupPreset;
}

interface NameDialogProps {
  request: NameRequest | undefined;
  /** Resolves with whether it worked. The id is that of the preset to rename or update. */
  onSubmit: (name: string, id: string | undefined) => Promise<boolean>;
  onClose: () => void;
}

export function NameDialog({ request, onSubmit, onClose }: NameDialogProps) {
  const { rename, update } = request ?? {};
  const form = useId();
  const field = useRef<HTMLInputElement>(null);
  const [typed, setTyped] = useState<{ request: NameRequest | undefined; name: string }>();
  const name = typed && typed.request === request ? typed.name : (rename?.name ?? "");
  const [busy, setBusy] = useState(false);
  // A disabled field has lost the keyboard.
  useEffect(() => void (busy || field.current?.focus()), [busy]);
  const submit = async (name: string, id: string | undefined) => {
    setBusy(true);
    if (await onSubmit(name, id)) onClose();
    setBusy(false);
  };
  return (
    <Dialog
      open={request !== undefined}
      onClose={onClose}
      busy={busy}
      width={460}
      focus={field}
      title={rename ? "Rename preset" : "Save as preset"}
      description={
        rename
          ? "Give this preset a new name."
          : "Saves every clean-up setting, including the hidden ones. Your presets are available in every project."
      }
      footer={
        <>
          {update && (
            <Button
              disabled={busy}
              onClick={() => submit(update.name, update.id)}
              className="mr-auto min-w-0 shrink!"
            >
              <span className="truncate">{`Update “${update.name}”`}</span>
            </Button>
          )}
          <Button disabled={busy} onClick={onClose}>
            Cancel
          </Button>
          <Button type="submit" form={form} variant="solid" disabled={busy || !name.trim()}>
            {rename ? "Rename" : "Save preset"}
          </Button>
        </>
      }
    >
      <form
        id={form}
        onSubmit={(event) => {
          event.preventDefault();
          if (name.trim()) void submit(name.trim(), rename?.id);
        }}
      >
        <Input
          ref={field}
          aria-label="Name"
          placeholder="e.g. My home studio"
          maxLength={MAX_NAME_LENGTH}
          value={name}
          disabled={busy}
          onChange={({ target }) => setTyped({ request, name: target.value })}
        />
      </form>
    </Dialog>
  );
}
