import { Tabs as Control } from "radix-ui";
import type { ReactNode } from "react";
import { classes } from "../dom/classes.ts";

export interface TabsProps<Id extends string> {
  /** The accessible name of the list. */
  label: string;
  value: Id;
  onChange: (id: Id) => void;
  tabs: readonly {
    id: Id;
    label: ReactNode;
    icon?: ReactNode;
    description?: ReactNode;
    disabled?: boolean;
  }[];
  /** A row above the shown panel, or a column beside it. */
  orientation?: "horizontal" | "vertical";
  /** Of the column, in pixels. */
  listWidth?: number;
  /** Above the column's tabs, such as the name of the dialog. */
  heading?: ReactNode;
  /** The shown panel. */
  children: ReactNode;
}

/** A list of sections and the one on show. */
export function Tabs<Id extends string>({
  label,
  value,
  onChange,
  tabs,
  orientation = "horizontal",
  listWidth = 180,
  heading,
  children,
}: TabsProps<Id>) {
  const vertical = orientation === "vertical";
  return (
    <Control.Root
      value={value}
      onValueChange={(id) => onChange(id as Id)}
      orientation={orientation}
      className={classes("flex h-full min-h-0", !vertical && "flex-col")}
    >
      <div
        style={{ width: vertical ? listWidth : undefined }}
        className={classes("shrink-0 border-line", vertical ? "border-r bg-panel p-3" : "border-b px-3")}
      >
        {heading}
        <Control.List aria-label={label} className={classes("flex", vertical ? "flex-col gap-0.5" : "gap-1")}>
          {tabs.map((tab) => (
            <Control.Trigger
              key={tab.id}
              value={tab.id}
              disabled={tab.disabled}
              className={classes(
                "flex items-center gap-2.5 text-sm text-muted transition-colors select-none hover:text-ink disabled:opacity-45 data-[state=active]:text-ink [&_svg]:size-4 [&_svg]:shrink-0",
                vertical
                  ? "min-h-8 rounded-md px-2.5 py-1.5 text-left hover:bg-hover data-[state=active]:bg-press data-[state=active]:font-medium"
                  : "h-9 border-b-2 border-transparent px-1.5 font-medium data-[state=active]:border-accent",
              )}
            >
              {tab.icon}
              <span className="min-w-0">
                <span className="block truncate">{tab.label}</span>
                {tab.description && (
                  <span className="block text-xs font-normal text-muted">{tab.description}</span>
                )}
              </span>
            </Control.Trigger>
          ))}
        </Control.List>
      </div>
      <Control.Content
        key={value} // each begins at its top
        value={value}
        tabIndex={-1}
        className="min-h-0 min-w-0 flex-1 overflow-y-auto outline-none"
      >
        {children}
      </Control.Content>
    </Control.Root>
  );
}
