import { Check, ChevronRight } from "lucide-react";
import { ContextMenu as PointerMenu, DropdownMenu } from "radix-ui";
import { createContext, use, type ReactElement, type ReactNode } from "react";
import { classes } from "../dom/classes.ts";
import { ABOVE_SCREEN, OWN_EVENTS } from "../dom/events.ts";
import { leaveFocusAlone } from "../dom/focus.ts";

/** Both kinds of menu hold the same entries. */
const Kind = createContext<typeof DropdownMenu | typeof PointerMenu>(DropdownMenu);

const PANEL =
  "kit-rise z-50 max-h-(--menu-height) min-w-44 overflow-y-auto rounded-lg bg-raised p-1 text-sm text-ink shadow-menu outline-none";
const ROW =
  "flex min-h-7 items-center gap-2 rounded-sm px-2 py-1 outline-none select-none data-disabled:opacity-45 data-highlighted:bg-hover [&_svg]:size-4 [&_svg]:shrink-0";

export interface MenuProps {
  /** The button that opens it: one element that takes a ref and events. */
  trigger: ReactElement;
  align?: "start" | "center" | "end";
  side?: "top" | "right" | "bottom" | "left";
  /** In pixels. */
  width?: number;
  open?: boolean;
  onOpenChange?: (open: boolean) => void;
  /** Called when it has faded away and let go of the keyboard: the moment to put the focus elsewhere. */
  onClosed?: () => void;
  children: ReactNode;
}

export function Menu({
  trigger,
  align = "start",
  side = "bottom",
  width,
  onClosed,
  children,
  ...state
}: MenuProps) {
  return (
    <DropdownMenu.Root {...state}>
      <DropdownMenu.Trigger asChild>{trigger}</DropdownMenu.Trigger>
      <DropdownMenu.Portal>
        <DropdownMenu.Content
          {...OWN_EVENTS}
          {...ABOVE_SCREEN}
          onCloseAutoFocus={(event) => {
            onClosed?.();
            leaveFocusAlone(event);
          }}
          align={align}
          side={side}
          sideOffset={4}
          collisionPadding={8}
          style={{ width }}
          className={`${PANEL} [--menu-height:var(--radix-dropdown-menu-content-available-height)]`}
        >
          <Kind value={DropdownMenu}>{children}</Kind>
        </DropdownMenu.Content>
      </DropdownMenu.Portal>
    </DropdownMenu.Root>
  );
}

export interface ContextMenuProps {
  /** The menu's entries. */
  menu: ReactNode;
  /** In pixels. */
  width?: number;
  onOpenChange?: (open: boolean) => void;
  /** What it belongs to: one element that takes a ref and events. */
  children: ReactElement;
}

/** Opens at the pointer on a secondary click, and from the keyboard with its menu key. */
export function ContextMenu({ menu, width, onOpenChange, children }: ContextMenuProps) {
  return (
    <PointerMenu.Root onOpenChange={onOpenChange}>
      <PointerMenu.Trigger asChild>{children}</PointerMenu.Trigger>
      <PointerMenu.Portal>
        <PointerMenu.Content
          {...OWN_EVENTS}
          {...ABOVE_SCREEN}
          onCloseAutoFocus={leaveFocusAlone}
          collisionPadding={8}
          style={{ width }}
          className={`${PANEL} [--menu-height:var(--radix-context-menu-content-available-height)]`}
        >
          <Kind value={PointerMenu}>{menu}</Kind>
        </PointerMenu.Content>
      </PointerMenu.Portal>
    </PointerMenu.Root>
  );
}

interface EntryProps {
  icon?: ReactNode;
  /** Quiet text or a mark at the end of the row. */
  end?: ReactNode;
  disabled?: boolean;
  children: ReactNode;
}

const Row = ({ icon, end, children }: EntryProps) => (
  <>
    {icon}
    <span className="min-w-0 flex-1 wrap-anywhere">{children}</span>
    {end !== undefined && <span className="shrink-0 text-xs text-muted">{end}</span>}
  </>
);

export interface MenuItemProps extends EntryProps {
  onSelect?: () => void;
  /** Takes something away. */
  danger?: boolean;
  tooltip?: string;
}

export function MenuItem({ onSelect, disabled, danger, tooltip, ...row }: MenuItemProps) {
  const { Item } = use(Kind);
  return (
    <Item
      disabled={disabled}
      onSelect={onSelect}
      title={tooltip}
      className={classes(ROW, danger && "text-danger-ink data-highlighted:bg-danger-soft")}
    >
      <Row {...row} />
    </Item>
  );
}

export interface MenuCheckProps extends EntryProps {
  checked: boolean;
  onChange: (checked: boolean) => void;
  /** The menu stays open, for choosing several. */
  stay?: boolean;
  tooltip?: string;
}

export function MenuCheck({ checked, onChange, disabled, stay, tooltip, ...row }: MenuCheckProps) {
  const { CheckboxItem } = use(Kind);
  return (
    <CheckboxItem
      checked={checked}
      disabled={disabled}
      onCheckedChange={onChange}
      onSelect={(event) => stay && event.preventDefault()}
      title={tooltip}
      className={ROW}
    >
      <Tick />
      <Row {...row} />
    </CheckboxItem>
  );
}

export interface MenuChoiceProps<Value extends string> {
  label: string;
  value: Value;
  onChange: (value: Value) => void;
  options: readonly ({ value: Value; label: ReactNode } & Omit<EntryProps, "children">)[];
}

/** One of several, with a tick at the chosen one. */
export function MenuChoice<Value extends string>({
  label,
  value,
  onChange,
  options,
}: MenuChoiceProps<Value>) {
  const { RadioGroup, RadioItem } = use(Kind);
  return (
    <RadioGroup
      value={value}
      onValueChange={(chosen) => onChange(chosen as Value)}
      aria-label={label}
      ref={showChosen}
      className="kit-edges relative max-h-80 overflow-y-auto"
    >
      {options.map(({ value, label, disabled, ...row }) => (
        <RadioItem key={value} value={value} disabled={disabled} className={ROW}>
          <Tick />
          <Row {...row}>{label}</Row>
        </RadioItem>
      ))}
    </RadioGroup>
  );
}

/** Scrolls a long list to its choice: the `ref` of a list that is positioned. */
export function showChosen(list: HTMLElement | null) {
  const chosen = list?.querySelector<HTMLElement>("[data-state=checked]");
  if (list && chosen) list.scrollTop = chosen.offsetTop - (list.clientHeight - chosen.offsetHeight) / 2;
}

/** Keeps its place while the entry isn't ticked. */
function Tick() {
  const { ItemIndicator } = use(Kind);
  return (
    <span className="size-4 shrink-0">
      <ItemIndicator>
        <Check className="text-accent-ink" />
      </ItemIndicator>
    </span>
  );
}

export function MenuLabel({ mono, children }: { mono?: boolean; children: ReactNode }) {
  const { Label } = use(Kind);
  return (
    <Label className={classes("px-2 pt-1.5 pb-1 text-2xs text-muted", mono ? "font-mono" : "font-medium")}>
      {children}
    </Label>
  );
}

export function MenuSeparator() {
  const { Separator } = use(Kind);
  return <Separator className="my-1 h-px bg-line" />;
}

export function SubMenu({ label, icon, disabled, children }: Omit<EntryProps, "end"> & { label: ReactNode }) {
  const { Sub, SubTrigger, SubContent, Portal } = use(Kind);
  return (
    <Sub>
      <SubTrigger disabled={disabled} className={classes(ROW, "data-[state=open]:bg-hover")}>
        <Row icon={icon}>{label}</Row>
        <ChevronRight className="text-muted" />
      </SubTrigger>
      <Portal>
        <SubContent {...ABOVE_SCREEN} sideOffset={4} collisionPadding={8} className={PANEL}>
          {children}
        </SubContent>
      </Portal>
    </Sub>
  );
}
