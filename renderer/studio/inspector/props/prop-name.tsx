import { useEffect, useEffectEvent, useRef, useState } from "react";
import { Badge, classes, fieldClass, Tooltip } from "../../../shell/kit/index.ts";
import { kindLabel, type PropKind } from "./kinds.ts";
import { pathId, renameIn, type Path } from "./paths.ts";
import { keepKeyboardInRow, useTree } from "./prop-tree.tsx";

/** A field's name, which can be edited, or an item's index. */
export function PropName({ path, kind }: { path: Path; kind: PropKind }) {
  const { edit, renaming, setRenaming } = useTree();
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
  /** Returns whether the field can be called that. */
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
