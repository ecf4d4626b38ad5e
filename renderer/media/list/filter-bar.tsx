import { ChevronDown, LayoutGrid, List } from "lucide-react";
import type { KeyboardEvent, ReactNode } from "react";
import {
  Button,
  classes,
  IconButton,
  Menu,
  MenuChoice,
  MenuLabel,
  SearchInput,
} from "../../shell/kit/index.ts";
import { GROUPINGS, type Filters, type Grouping, type TypeFilter } from "../model/groups.ts";

export type MediaView = "grid" | "list";

const VIEWS = [
  { id: "grid", label: "Grid view", icon: <LayoutGrid /> },
  { id: "list", label: "List view", icon: <List /> },
] as const;

/** The bar's buttons are 28 px high. */
const BAR_BUTTON = "h-7! px-1.5! font-normal";

interface FilterBarProps {
  types: readonly TypeFilter[];
  filters: Filters;
  onFilters: (filters: Filters) => void;
  grouping: Grouping;
  onGrouping: (grouping: Grouping) => void;
  view: MediaView;
  onView: (view: MediaView) => void;
  /** The control for the video's default AI video model. */
  model: ReactNode;
}

export function MediaFilterBar({ types, filters, onFilters, model, ...arrangement }: FilterBarProps) {
  const { grouping, onGrouping, view, onView } = arrangement;
  const change = (patch: Partial<Filters>) => onFilters({ ...filters, ...patch });
  const emptySearch = (event: KeyboardEvent) => {
    if (event.key !== "Escape" || !filters.query) return;
    event.stopPropagation(); // it would clear the selection too
    change({ query: "" });
  };
  return (
    <div className="@container shrink-0">
      <div className="flex h-11 items-center gap-0.5 border-b border-line px-3">
        <div className="flex gap-0.5 @max-2xl:hidden">
          {types.map(({ id, label }) => (
            <Toggle key={id} on={id === filters.type} onClick={() => change({ type: id })}>
              {label}
            </Toggle>
          ))}
        </div>
        <div className="flex @2xl:hidden">
          <ChoiceMenu
            name="Show"
            options={types}
            value={filters.type}
            onChange={(type) => change({ type })}
          />
        </div>
        <Divider />
        <Toggle on={filters.todoOnly} onClick={() => change({ todoOnly: !filters.todoOnly })}>
          To do
        </Toggle>
        <ChoiceMenu
          name="Group"
          heading="Group by"
          options={GROUPINGS}
          value={grouping}
          onChange={onGrouping}
        />
        <div className="flex min-w-0 items-center gap-0.5 @max-3xl:hidden">
          <Divider />
          {model}
        </div>
        <span className="min-w-2 flex-1" />
        <SearchInput
          small
          aria-label="Search media"
          placeholder="Search media"
          value={filters.query}
          onChange={({ target }) => change({ query: target.value })}
          onKeyDown={emptySearch}
          className="w-32 min-w-20 shrink-100 @xl:w-44 @4xl:w-56"
        />
        <div role="radiogroup" aria-label="View" className="ml-1.5 flex gap-0.5">
          {VIEWS.map(({ id, label, icon }) => (
            <IconButton
              key={id}
              role="radio"
              aria-checked={id === view}
              label={label}
              icon={icon}
              size="sm"
              onClick={() => onView(id)}
              className={classes("size-7!", id === view ? "bg-press" : "text-muted")}
            />
          ))}
        </div>
      </div>
    </div>
  );
}

export const Divider = () => <span aria-hidden className="mx-1 h-4 w-px shrink-0 bg-line" />;

const Toggle = ({ on, ...props }: { on: boolean; onClick: () => void; children: ReactNode }) => (
  <Button
    {...props}
    variant="ghost"
    size="sm"
    pressed={on}
    className={on ? "h-7! px-1.5!" : `${BAR_BUTTON} text-muted`}
  />
);

interface ChoiceMenuProps<Id extends string> {
  name: string;
  heading?: string;
  options: readonly { id: Id; label: string }[];
  value: Id;
  onChange: (id: Id) => void;
}

const ChoiceMenu = <Id extends string>({ name, heading, options, value, onChange }: ChoiceMenuProps<Id>) => (
  <Menu
    width={160}
    trigger={
      <Button variant="ghost" size="sm" className={BAR_BUTTON}>
        <span className="text-muted">{name}:</span> {options.find(({ id }) => id === value)?.label}
        <ChevronDown className="text-muted" />
      </Button>
    }
  >
    {heading && <MenuLabel>{heading}</MenuLabel>}
    <MenuChoice
      label={heading ?? name}
      value={value}
      onChange={onChange}
      options={options.map(({ id, label }) => ({ value: id, label }))}
    />
  </Menu>
);
