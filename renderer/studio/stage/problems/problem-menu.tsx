/*
 * Draws the small menu beside a problem, with a reload entry and one that copies the error text.
 * The caller owns the reload and its progress; copying is done here and ends in a toast.
 */
import { Copy, Ellipsis, RotateCw } from "lucide-react";
import { IconButton, Menu, MenuItem, toast } from "../../../shell/kit/index.ts";

export interface ProblemMenuProps {
  copyText: string;
  reloadLabel: string;
  reloading: boolean;
  onReload: () => void;
}

/** What else can be done about a problem. */
export const ProblemMenu = ({ copyText, reloadLabel, reloading, onReload }: ProblemMenuProps) => (
  <Menu
    align="end"
    trigger={
      <IconButton size="sm" label="More actions" icon={<Ellipsis />} busy={reloading} disabled={reloading} />
    }
  >
    <MenuItem icon={<RotateCw />} disabled={reloading} onSelect={onReload}>
      {reloadLabel}
    </MenuItem>
    <MenuItem icon={<Copy />} onSelect={() => void copyProblem(copyText)}>
      Copy error
    </MenuItem>
  </Menu>
);

async function copyProblem(text: string): Promise<void> {
  // Blank text leaves the clipboard as it was and shows no toast.
  if (!text.trim()) return;
  try {
    // The write has to be awaited, or a refusal by the browser would miss the catch and success
    // would be announced.
    await navigator.clipboard.writeText(text.trim());
    toast.success("Error copied");
  } catch {
    toast.error("Couldn't copy the error");
  }
}
