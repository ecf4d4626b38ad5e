import { createContext, use, type ReactNode } from "react";
import type { PropKind } from "./kinds.ts";
import type { Path, Props } from "./paths.ts";

/** What the rows of one clip's props share. */
export interface Tree {
  edit: (change: (props: Props) => Props) => void;
  /** Adds a field or an item to the container there. */
  add: (path: Path) => void;
  isOpen: (path: Path) => boolean;
  setOpen: (path: Path, open: boolean) => void;
  /** The path's id of the field whose name is being edited. */
  renaming: string | null;
  setRenaming: (id: string | null) => void;
  /** How the person wants the value to be edited. */
  hintOf: (path: Path) => PropKind | undefined;
  chooseKind: (path: Path, kind: PropKind) => void;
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

export const addLabel = (container: Props | unknown[]) =>
  Array.isArray(container) ? "Add item" : "Add field";

export const useTree = () => use(TreeContext)!;

/** After a change that takes away what had the keyboard: it goes to the row that is at the same place then. */
export function keepKeyboardInRow(from: Element, target: string) {
  const tree = from.closest("[role=tree]");
  const rows = () => [...(tree?.querySelectorAll("[role=treeitem]") ?? [])];
  const index = rows().findIndex((row) => row.contains(from));
  requestAnimationFrame(() => {
    const row = rows()[index] ?? rows().at(-1);
    row?.querySelector<HTMLElement>(target)?.focus();
  });
}
