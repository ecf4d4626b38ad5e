/** As the `ref` of what appears where it may be out of sight, such as below the last rows of a panel. */
export const bringIntoView = (element: Element | null): void => element?.scrollIntoView({ block: "nearest" });
