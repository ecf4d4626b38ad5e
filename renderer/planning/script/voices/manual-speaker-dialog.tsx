/*
 * Asks for the name of the person who will record, and hands it back trimmed as a manual speaker
 * choice. The typed text belongs to the caller, and the dialog never resets it. The footer button
 * and the Enter key both go through submit.
 */
import { useRef } from "react";
import { Button, Dialog, FormField, Input } from "../../../shell/kit/index.ts";
import type { SpeakerChoice } from "../model/speakers.ts";

interface ManualSpeakerDialogProps {
  /** What the person is to record: one section, or all of a recast. */
  scope: "section" | "recast";
  open: boolean;
  onClose: () => void;
  name: string;
  onNameChange: (name: string) => void;
  onSubmit: (choice: SpeakerChoice) => void;
}

export function ManualSpeakerDialog({
  scope,
  open,
  onClose,
  name,
  onNameChange,
  onSubmit,
}: ManualSpeakerDialogProps) {
  const field = useRef<HTMLInputElement>(null);
  const isRecast = scope === "recast";
  // The footer button is passed to the dialog outside the form, so it calls this directly, while
  // Enter arrives through the form's onSubmit. Enter doesn't depend on that button being enabled,
  // hence the check for a blank name here as well.
  const submit = () => {
    if (!name.trim()) return;
    // Closing comes first, so this dialog has already been told to go when the choice leads on to
    // the next step.
    onClose();
    onSubmit({ kind: "manual", name: name.trim() });
  };
  return (
    <Dialog
      open={open}
      onClose={onClose}
      width={420}
      focus={field}
      title="Manual speaker"
      description={`A person records ${isRecast ? "these sections" : "this audio"}. Narration is not generated for a manual speaker.`}
      footer={
        <>
          {isRecast && <Button onClick={onClose}>Cancel</Button>}
          <Button variant="solid" disabled={!name.trim()} onClick={submit}>
            {isRecast ? "Continue" : "Use speaker"}
          </Button>
        </>
      }
    >
      <form
        onSubmit={(event) => {
          // Without this the browser would submit the form itself and reload the page.
          event.preventDefault();
          submit();
        }}
      >
        <FormField label="Name">
          <Input
            ref={field}
            placeholder="Speaker name"
            value={name}
            onChange={(event) => onNameChange(event.target.value)}
            onFocus={(event) => event.target.select()}
          />
        </FormField>
      </form>
    </Dialog>
  );
}
