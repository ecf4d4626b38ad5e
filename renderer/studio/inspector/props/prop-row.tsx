import { ChevronRight, Ellipsis, Plus } from "lucide-react";
import {
  createContext,
  use,
  useEffect,
  useEffectEvent,
  useRef,
  useState,
  type FocusEvent,
  type ReactNode,
} from "react";
import {
  Badge,
  classes,
  fieldClass,
  Menu,
  MenuChoice,
  MenuItem,
  MenuLabel,
  MenuSeparator,
  rowGridClass,
  rowIconButtonClass,
  rowLabelClass,
  SubMenu,
  Tooltip,
} from "../../../kit/index.ts";
import {
  convertToKind,
  JSON_TYPES,
  kindHints,
  kindLabel,
  propKind,
  STRING_KINDS,
  type PropKind,
} from "./kinds.ts";
import {
  duplicateIn,
  getIn,
  isContainer,
  moveItem,
  pathId,
  removeIn,
  renameIn,
  setIn,
  type Path,
  type Props,
} from "./paths.ts";
import { PropValue } from "./prop-value.tsx";

interface Tree {
  clipId: string;
  edit: (change: (props: Props) => Props) => void;
  /** Adds a field or an item to the container there. */
  add: (path: Path) => void;
  isOpen: (path: Path) => boolean;
  setOpen: (path: Path, open: boolean) => void;
  /** The path's id of the field whose name is being edited. */
  renaming: string | null;
  setRenaming: (id: string | null) => void;
  /** Names without a chevron leave room for one, because others have it. */
  alignsNames: boolean;
}
const TreeContext = createContext<Tree | null>(null);

export const PropTree = ({ value, children }: { value: Tree; children: ReactNode }) => (
  <TreeContext value={value}>
    <div role="tree" aria-label="Props">
      {children}
    </div>
  </TreeContext>
);

export interface PropRowProps {
  path: Path;
  value: unknown;
  /** Of an array, the row's own item included. */
  itemCount?: number;
}

/** One field or item; those of an open container follow as rows of their own. */
export function PropRow({ path, value, itemCount }: PropRowProps) {
  const tree = use(TreeContext)!;
  const name = String(path.at(-1));
  const container = isContainer(value) ? value : undefined;
  const open = container !== undefined && tree.isOpen(path);

  const recognised = propKind(value, name, kindHints.get(tree.clipId, path));
  // While somebody types, the field stays what it is: "see intro.mp4" isn't a video yet.
  const [typedAs, setTypedAs] = useState<PropKind | null>(null);
  const kind = typedAs !== null && typeof value === "string" ? typedAs : recognised;
  const focus = {
    onFocus: ({ target }: FocusEvent) => target.matches("input, textarea") && setTypedAs(kind),
    onBlur: ({ currentTarget, relatedTarget }: FocusEvent) =>
      !currentTarget.contains(relatedTarget) && setTypedAs(null),
  };
  return (
    <>
      <div
        role="treeitem"
        aria-level={path.length}
        aria-expanded={container && open}
        className={classes("group/row", rowGridClass)}
      >
        <div className={classes(rowLabelClass, "self-start")}>
          <Guides depth={path.length - 1} />
          {container ? (
            <button
              type="button"
              aria-label={`${open ? "Collapse" : "Expand"} ${name}`}
              onClick={() => tree.setOpen(path, !open)}
              className="-ml-1 grid size-5 shrink-0 place-items-center rounded-xs text-faint hover:bg-hover hover:text-ink"
            >
              <ChevronRight className={classes("size-3.5 transition-transform", open && "rotate-90")} />
            </button>
          ) : (
            (path.length > 1 || tree.alignsNames) && <span className="w-4 shrink-0" />
          )}
          <KeyLabel path={path} kind={kind} />
        </div>
        <div className="flex min-w-0 items-center gap-0.5 py-0.5">
          {container ? (
            <>
              <span className="min-w-0 flex-1 truncate text-xs text-muted">{summary(container, open)}</span>
              <Tooltip content={addLabel(container)}>
                <button
                  type="button"
                  aria-label={addLabel(container)}
                  onClick={() => tree.add(path)}
                  className={rowIconButtonClass}
                >
                  <Plus />
                </button>
              </Tooltip>
            </>
          ) : (
            <div {...focus} data-value className="min-w-0 flex-1">
              <PropValue
                name={name}
                value={value}
                kind={kind}
                onChange={(next) => tree.edit((props) => setIn(props, path, next))}
              />
            </div>
          )}
          <RowMenu path={path} value={value} kind={kind} itemCount={itemCount} />
        </div>
      </div>
      {open && <Children path={path} container={container} />}
    </>
  );
}

function Children({ path, container }: { path: Path; container: Props | unknown[] }) {
  if (Array.isArray(container)) {
    if (container.length === 0) return <Nothing depth={path.length}>No items</Nothing>;
    return container.map((item, index) => (
      <PropRow key={index} path={[...path, index]} value={item} itemCount={container.length} />
    ));
  }
  const fields = Object.entries(container);
  if (fields.length === 0) return <Nothing depth={path.length}>No fields</Nothing>;
  return fields.map(([name, value]) => <PropRow key={name} path={[...path, name]} value={value} />);
}

const Nothing = ({ depth, children }: { depth: number; children: ReactNode }) => (
  <div className="flex h-7 items-center text-[11.5px] text-faint">
    <Guides depth={depth} />
    <span className="pl-4">{children}</span>
  </div>
);

/** A line for every container around the row. */
const Guides = ({ depth }: { depth: number }) =>
  Array.from({ length: depth }, (_, level) => (
    <span key={level} className="ml-1.5 w-1.5 shrink-0 self-stretch border-l border-line" />
  ));

const addLabel = (container: Props | unknown[]) => (Array.isArray(container) ? "Add item" : "Add field");

/** How much is in it; a closed object shows the first text that it holds, which tells one item from the next. */
function summary(container: Props | unknown[], open: boolean): string {
  const values = Object.values(container);
  const count = `${values.length} ${Array.isArray(container) ? "item" : "field"}${values.length === 1 ? "" : "s"}`;
  if (open || Array.isArray(container)) return count;
  return values.find((value): value is string => typeof value === "string" && value.trim() !== "") ?? count;
}

function KeyLabel({ path, kind }: { path: Path; kind: PropKind }) {
  const { edit, renaming, setRenaming } = use(TreeContext)!;
  const name = path.at(-1)!;
  if (typeof name === "number") {
    return (
      <Tooltip content={kindLabel(kind)}>
        <span>
          <Badge>{name}</Badge>
        </span>
      </Tooltip>
    );
  }
  if (renaming === pathId(path)) {
    return (
      <NameInput
        name={name}
        onRename={(wanted) => {
          let accepted = false;
          edit((props) => {
            const renamed = renameIn(props, path, wanted);
            accepted = renamed !== null;
            return renamed ?? props;
          });
          return accepted;
        }}
        onEnd={() => setRenaming(null)}
      />
    );
  }
  return (
    <Tooltip content={`${name} · ${kindLabel(kind)} · double-click to rename`}>
      <span onDoubleClick={() => setRenaming(pathId(path))} className="truncate">
        {name}
      </span>
    </Tooltip>
  );
}

interface NameInputProps {
  name: string;
  /** Answers whether the field can be called that. */
  onRename: (name: string) => boolean;
  onEnd: () => void;
}

function NameInput({ name, onRename, onEnd }: NameInputProps) {
  const input = useRef<HTMLInputElement>(null);
  const [draft, setDraft] = useState(name);
  const [refused, setRefused] = useState(false);
  const ended = useRef(false);
  useEffect(() => {
    // A menu that asked for this holds on to the keyboard until it has closed, which it does right after.
    const timer = setTimeout(() => {
      input.current?.focus();
      input.current?.select();
    });
    return () => clearTimeout(timer);
  }, []);

  const end = () => {
    ended.current = true;
    onEnd();
  };
  const leave = () => {
    if (ended.current) return;
    onRename(draft.trim());
    end();
  };
  // Selecting another clip takes the field away without leaving it first.
  const disappear = useEffectEvent(() => !ended.current && draft !== name && onRename(draft.trim()));
  useEffect(() => () => void disappear(), []);
  return (
    <Tooltip content={refused && "Use a name this object doesn't have yet"}>
      <input
        ref={input}
        aria-label="Field name"
        aria-invalid={refused || undefined}
        autoComplete="off"
        spellCheck={false}
        value={draft}
        onChange={(event) => {
          setDraft(event.target.value);
          setRefused(false);
        }}
        onBlur={leave}
        onKeyDown={(event) => {
          if (event.nativeEvent.isComposing || (event.key !== "Enter" && event.key !== "Escape")) return;
          if (event.key === "Enter" && !onRename(draft.trim())) return setRefused(true);
          keepKeyboardInRow(event.currentTarget, "[data-value] :is(input, textarea, button), button");
          end();
        }}
        className={classes(fieldClass, "px-1")}
      />
    </Tooltip>
  );
}

/** After a change that takes away what had the keyboard: it goes to the row that is at the same place then. */
function keepKeyboardInRow(from: Element, target: string) {
  const tree = from.closest("[role=tree]");
  const rows = () => [...(tree?.querySelectorAll("[role=treeitem]") ?? [])];
  const index = rows().findIndex((row) => row.contains(from));
  requestAnimationFrame(() => {
    const row = rows()[index] ?? rows().at(-1);
    row?.querySelector<HTMLElement>(target)?.focus();
  });
}

function RowMenu({ path, value, kind, itemCount }: PropRowProps & { kind: PropKind }) {
  const { clipId, edit, add, setRenaming } = use(TreeContext)!;
  const button = useRef<HTMLButtonElement>(null);
  const step = path.at(-1)!;
  const chooseKind = (chosen: PropKind) => {
    kindHints.choose(clipId, path, chosen);
    edit((props) => setIn(props, path, convertToKind(getIn(props, path), chosen)));
  };
  return (
    <Menu
      align="end"
      trigger={
        <button
          ref={button}
          type="button"
          aria-label={`Actions for ${step}`}
          className={classes(rowIconButtonClass, "-mr-2")}
        >
          <Ellipsis />
        </button>
      }
    >
      {typeof step === "string" && <MenuItem onSelect={() => setRenaming(pathId(path))}>Rename</MenuItem>}
      {isContainer(value) && <MenuItem onSelect={() => add(path)}>{addLabel(value)}</MenuItem>}
      <SubMenu label="Change type">
        <MenuLabel>Data</MenuLabel>
        <MenuChoice
          label="Data"
          value={kind}
          options={JSON_TYPES.map((type) => ({ value: type, label: type }))}
          onChange={chooseKind}
        />
        <MenuSeparator />
        <MenuLabel>Text and files</MenuLabel>
        <MenuChoice
          label="Text and files"
          value={kind}
          options={STRING_KINDS.map(({ kind, label }) => ({ value: kind, label }))}
          onChange={chooseKind}
        />
      </SubMenu>
      <MenuItem onSelect={() => edit((props) => duplicateIn(props, path))}>Duplicate</MenuItem>
      {typeof step === "number" && (
        <>
          <MenuItem disabled={step === 0} onSelect={() => edit((props) => moveItem(props, path, -1))}>
            Move up
          </MenuItem>
          <MenuItem
            disabled={step + 1 === itemCount}
            onSelect={() => edit((props) => moveItem(props, path, 1))}
          >
            Move down
          </MenuItem>
        </>
      )}
      <MenuSeparator />
      <MenuItem
        danger
        onSelect={() => {
          keepKeyboardInRow(button.current!, "[aria-haspopup=menu]");
          edit((props) => removeIn(props, path));
        }}
      >
        Delete
      </MenuItem>
    </Menu>
  );
}
