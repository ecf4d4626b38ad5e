/** The attribute that marks a page's button for the app's menu. The desktop opens the menu below it. */
export const MENU_BUTTON = "data-app-menu";
