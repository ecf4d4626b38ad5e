import { MenuItem, type MenuItemProps } from "../../../shell/kit/index.ts";

/** A menu's entry with a line of explanation below its label. */
export const HintedItem = ({ hint, children, ...item }: MenuItemProps & { hint?: string }) => (
  <MenuItem {...item}>
    {children} {hint && <span className="block text-xs text-muted first-letter:uppercase">{hint}</span>}
  </MenuItem>
);
