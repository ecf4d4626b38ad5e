import { Menu } from "lucide-react";
import { MENU_BUTTON } from "../../../../src/shared/app/menu-button.ts";
import { IconButton } from "./button.tsx";
import { classes } from "../dom/classes.ts";

/** Every window has one, first in its header, or in the `corner` of a screen without one. The desktop answers it. */
export const AppMenuButton = ({ corner = false }: { corner?: boolean }) => (
  <IconButton
    {...{ [MENU_BUTTON]: "" }}
    label="Menu"
    aria-haspopup="menu"
    icon={<Menu />}
    className={classes("text-muted aria-expanded:bg-press", corner && "absolute! top-2.5 left-3 z-10")}
  />
);
