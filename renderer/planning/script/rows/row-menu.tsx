import { createContext, use } from "react";
import { Menu, type MenuProps } from "../../../shell/kit/index.ts";

/** Whether a row is in or near the visible part of its list, or may hold the keyboard. */
export const InSight = createContext(true);

/** Every menu listens to each key of the page, so out of sight a row has only the menu's button. */
export const RowMenu = (menu: MenuProps) => (use(InSight) ? <Menu {...menu} /> : menu.trigger);
