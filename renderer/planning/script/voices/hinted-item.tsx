import { MenuItem, type MenuItemProps } from "../../../shell/kit/index.ts";

/** A menu's entry with a line of explanation below its label. */
export const HintedItem = ({ hint, children, ...item }: MenuItemProps & { hint: string }) => (
  <MenuItem {...item}>
    {children} <span className="block text-xs text-muted">{hint}</span>
  </MenuItem>
);
