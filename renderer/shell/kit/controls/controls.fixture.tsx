import { useEffect, useState } from "react";
import { showPage } from "../../../page.tsx";
import {
  Button,
  ConfirmDialog,
  Dialog,
  isTyping,
  Menu,
  MenuItem,
  Popover,
  Slider,
  TextField,
  toast,
  ToggleField,
  type Confirmation,
} from "../index.ts";

declare global {
  interface Window {
    /** What has reached the view, its shortcuts and its actions. */
    log: string[];
    /** Ends the action that the confirmation started. */
    finish(): void;
  }
}
window.log = [];
const log = (entry: string) => window.log.push(entry);

/** A card that can be chosen and has shortcuts, with controls on it: the usual place for events to go astray. */
function Card() {
  const [confirmation, setConfirmation] = useState<Confirmation | null>(null);
  const [dialog, setDialog] = useState(false);
  const [text, setText] = useState("old");
  useEffect(() => {
    const listener = (event: KeyboardEvent) => !isTyping(event) && log(`shortcut ${event.key}`);
    addEventListener("keydown", listener);
    return () => removeEventListener("keydown", listener);
  }, []);
  const confirm = () =>
    setConfirmation({
      title: "Delete this clip?",
      description: "It can't be brought back.",
      confirm: "Delete clip",
      run: () =>
        new Promise<void>((_, fail) => {
          window.finish = () => fail(new Error("It is locked."));
        }),
    });
  return (
    <div
      onClick={() => log("card")}
      onKeyDown={() => log("card key")}
      className="flex flex-col items-start gap-4 p-10"
    >
      <form onSubmit={() => log("submit")}>
        <input aria-label="Name" onClick={(event) => event.stopPropagation()} />
        <Button type="submit" disabled tooltip="Give it a name first" onClick={() => log("create")}>
          Create
        </Button>
      </form>
      <div onClick={(event) => event.stopPropagation()} className="flex w-60 flex-col gap-4">
        <Menu trigger={<Button tooltip="What can be done">Actions</Button>}>
          <MenuItem onSelect={confirm}>Delete…</MenuItem>
          <MenuItem onSelect={() => setDialog(true)}>Edit…</MenuItem>
        </Menu>
        <Popover label="Notes" trigger={<Button>Notes</Button>}>
          <Button>Read</Button>
        </Popover>
        <Slider label="Gain" value={5} min={0} max={10} step={1} onChange={() => {}} />
        <ToggleField label="Loop" checked onChange={() => {}} />
        <Button onClick={() => log("remove")} className="opacity-unhovered hover:opacity-100">
          Remove
        </Button>
      </div>
      <ConfirmDialog confirmation={confirmation} onClose={() => setConfirmation(null)} />
      <Dialog open={dialog} onClose={() => setDialog(false)} title="Edit clip">
        <TextField
          label="Title"
          value={text}
          onChange={(now) => {
            log(`title ${now}`);
            setText(now);
          }}
        />
        <Popover label="Help" trigger={<Button>Help</Button>}>
          Titles are short.
        </Popover>
        <Button
          onClick={() =>
            toast("Saved", { duration: Infinity, action: { label: "Undo", onClick: () => log("undo") } })
          }
        >
          Save
        </Button>
      </Dialog>
    </div>
  );
}

showPage(<Card />);
