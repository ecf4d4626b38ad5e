import { CommandList, type CommandListProps } from "./command-list.tsx";
import { Dialog } from "./dialog.tsx";

export interface CommandDialogProps extends CommandListProps {
  open: boolean;
  /** For assistive technology, like the title. */
  description: string;
}

/** A list of commands that is narrowed by typing. Choosing one closes the dialog, then runs it. */
export const CommandDialog = ({ open, description, ...list }: CommandDialogProps) => (
  <Dialog
    open={open}
    onClose={list.onClose}
    title={list.title}
    description={description}
    hideTitle
    flush
    width={600}
    height={460}
  >
    <CommandList {...list} />
  </Dialog>
);
