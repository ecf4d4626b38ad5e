import { Ellipsis } from "lucide-react";
import { useRef } from "react";
import {
  classes,
  Menu,
  MenuChoice,
  MenuItem,
  MenuLabel,
  MenuSeparator,
  rowIconButtonClass,
  SubMenu,
} from "../../../shell/kit/index.ts";
import { JSON_TYPES, STRING_KINDS, type PropKind } from "./kinds.ts";
import { duplicateIn, isContainer, moveItem, pathId, removeIn } from "./paths.ts";
import type { PropRowProps } from "./prop-row.tsx";
import { addLabel, keepKeyboardInRow, useTree } from "./prop-tree.tsx";

/** What can be done with a field or an item as a whole. */
export function PropMenu({ path, value, kind, itemCount }: PropRowProps & { kind: PropKind }) {
  const { edit, add, setRenaming, chooseKind } = useTree();
  const button = useRef<HTMLButtonElement>(null);
  const step = path.at(-1)!;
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
          onChange={(chosen) => chooseKind(path, chosen)}
        />
        <MenuSeparator />
        <MenuLabel>Text and files</MenuLabel>
        <MenuChoice
          label="Text and files"
          value={kind}
          options={STRING_KINDS.map(({ kind, label }) => ({ value: kind, label }))}
          onChange={(chosen) => chooseKind(path, chosen)}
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
