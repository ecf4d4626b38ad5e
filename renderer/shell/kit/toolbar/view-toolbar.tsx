import { Ellipsis } from "lucide-react";
import { createContext, use, type ReactNode } from "react";
import { Button, IconButton } from "../controls/button.tsx";
import { classes } from "../dom/classes.ts";
import { Menu, MenuItem, MenuLabel, MenuSeparator } from "../overlays/menu.tsx";
import { Spinner } from "../controls/spinner.tsx";
import { useFittedDensity, type Density } from "./fitted-density.ts";

export interface ToolbarAction {
  /** Unique within the toolbar. */
  id: string;
  label: string;
  icon: ReactNode;
  onSelect: () => void;
  /** Always in the row, or always in the menu; otherwise in the menu when there is little room. */
  priority?: "primary" | "menu";
  emphasis?: "solid" | "outline" | "ghost";
  disabled?: boolean;
  busy?: boolean;
  /** A toggle that is on or off. */
  pressed?: boolean;
}

const DensityContext = createContext<Density>("full");
/** How much room there is, for content that can shorten itself. */
export const useToolbarDensity = () => use(DensityContext);

export interface ViewToolbarProps {
  title?: ReactNode;
  /** A short figure or two. */
  meta?: ReactNode;
  status?: ReactNode;
  controls?: ReactNode;
  /** The controls as entries of the menu, for when the row has no room for them. */
  controlsMenu?: ReactNode;
  /** Content beside the actions. */
  aside?: ReactNode;
  actions?: readonly ToolbarAction[];
  /** Content after everything else. */
  trailing?: ReactNode;
}

const Item = ({ children }: { children: ReactNode }) => (
  <div className="flex shrink-0 items-center gap-2">{children}</div>
);

/** The row at the top of a tab. What doesn't fit moves into a menu at its end. */
export function ViewToolbar({
  title,
  meta,
  status,
  controls,
  controlsMenu,
  aside,
  actions = [],
  trailing,
}: ViewToolbarProps) {
  const { ref, value: density } = useFittedDensity();
  const narrow = density === "narrow";
  const roomy = density === "full" || density === "compact";
  const inline = actions.filter(({ priority }) => priority === "primary" || (!priority && !narrow));
  const inMenu = actions.filter((action) => !inline.includes(action));
  const folded = [!roomy && meta, !roomy && controlsMenu, inMenu.length > 0] as const;

  return (
    <DensityContext value={density}>
      <div
        ref={ref}
        className="flex h-12 shrink-0 items-center gap-2 overflow-hidden border-b border-line px-4 [&>*]:shrink-0"
      >
        {title && (
          <div
            dir="auto"
            className={classes("text-sm font-medium whitespace-nowrap", narrow && "min-w-0 shrink! truncate")}
          >
            {title}
          </div>
        )}
        {roomy && meta && <div className="font-mono text-[11.5px] whitespace-nowrap text-muted">{meta}</div>}
        {status && <Item>{status}</Item>}
        {roomy && controls && <Item>{controls}</Item>}
        <div data-spacer="" className="min-w-2 flex-1" />
        {aside && <Item>{aside}</Item>}
        {inline.map((action) => (
          <InlineAction
            key={action.id}
            action={action}
            iconOnly={action.priority === "primary" ? narrow : density !== "full"}
          />
        ))}
        {folded.some(Boolean) && (
          <Menu
            align="end"
            width={240}
            trigger={<IconButton variant="outline" label="More" icon={<Ellipsis />} />}
          >
            {folded[0] && <MenuLabel mono>{meta}</MenuLabel>}
            {folded[0] && folded[1] && <MenuSeparator />}
            {folded[1]}
            {folded[2] && (folded[0] || folded[1]) && <MenuSeparator />}
            {inMenu.map(({ id, label, icon, busy, pressed, disabled, onSelect }) => (
              <MenuItem
                key={id}
                icon={busy ? <Spinner /> : icon}
                end={pressed ? "On" : undefined}
                disabled={disabled}
                onSelect={onSelect}
              >
                {label}
              </MenuItem>
            ))}
          </Menu>
        )}
        {trailing && <Item>{trailing}</Item>}
      </div>
    </DensityContext>
  );
}

function InlineAction({ action, iconOnly }: { action: ToolbarAction; iconOnly?: boolean }) {
  const { label, icon, emphasis = "outline", disabled, busy, pressed, onSelect } = action;
  const shared = { icon, busy, pressed, disabled, variant: emphasis, onClick: onSelect };
  return iconOnly ? <IconButton {...shared} label={label} /> : <Button {...shared}>{label}</Button>;
}
