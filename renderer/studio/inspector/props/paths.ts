/**
 * Changing values inside a clip's props. Each operation returns new props; what isn't on the way to the
 * change is shared with the old ones, which stay as they are. Fields keep their order.
 */
import type { Props } from "../clip-effects.ts";

export type { Props };

/** A field's name, or an item's index. */
export type Step = string | number;
export type Path = readonly Step[];
type Container = Props | unknown[];

/** The field "0" and the item 0 are two places. */
export const pathId = (path: Path) => JSON.stringify(path);

export const isContainer = (value: unknown): value is Container =>
  typeof value === "object" && value !== null;

const entryOf = (container: Container, step: Step): unknown => (container as Props)[step];

/** Undefined where the path leads nowhere. */
export function getIn(props: Props, path: Path): unknown {
  let value: unknown = props;
  for (const step of path) {
    const leadsOn =
      isContainer(value) && Array.isArray(value) === (typeof step === "number") && Object.hasOwn(value, step);
    if (!leadsOn) return undefined;
    value = entryOf(value as Container, step);
  }
  return value;
}

/** Edits copies of the containers along the path; `edit` gets that of the last one. */
export function update<Root extends Container>(
  root: Root,
  path: Path,
  edit: (parent: Container, step: Step) => void,
): Root {
  const [step, ...rest] = path;
  if (step === undefined) throw new Error("Path must not be empty.");
  const copy = (Array.isArray(root) ? [...root] : { ...root }) as Root;
  if (rest.length === 0) {
    edit(copy, step);
    return copy;
  }
  const child = entryOf(copy, step);
  if (!isContainer(child)) throw new Error(`No container at ${step}.`);
  (copy as Props)[step] = update(child, rest, edit);
  return copy;
}

export const setIn = (props: Props, path: Path, value: unknown): Props =>
  path.length === 0
    ? (value as Props)
    : update(props, path, (parent, step) => {
        (parent as Props)[step] = value;
      });

export const removeIn = (props: Props, path: Path): Props =>
  update(props, path, (parent, step) => {
    if (Array.isArray(parent)) parent.splice(Number(step), 1);
    else delete parent[step];
  });

/** Null when the field can't be called that. */
export function renameIn(props: Props, path: Path, name: string): Props | null {
  const old = path.at(-1);
  if (typeof old !== "string") return null;
  if (name === old) return props;
  const parentPath = path.slice(0, -1);
  const parent = getIn(props, parentPath);
  if (name === "" || !isContainer(parent) || Array.isArray(parent) || Object.hasOwn(parent, name))
    return null;
  const entries = Object.entries(parent).map(([key, value]) => [key === old ? name : key, value]);
  return setIn(props, parentPath, Object.fromEntries(entries));
}

function freshKey(container: Props, base = "field"): string {
  let key = base;
  for (let number = 2; Object.hasOwn(container, key); number++) key = base + number;
  return key;
}

/** Adds an empty text to an object, and to an array another item like its last. Also returns where it is. */
export function addChild(props: Props, path: Path): { props: Props; path: Path } {
  const container = getIn(props, path);
  if (!isContainer(container)) throw new Error("Can only add to an object or an array.");
  const step = Array.isArray(container) ? container.length : freshKey(container);
  const value = Array.isArray(container) && container.length > 0 ? emptyLike(container.at(-1)) : "";
  const added = [...path, step];
  return { props: setIn(props, added, value), path: added };
}

function emptyLike(value: unknown): unknown {
  if (Array.isArray(value)) return [];
  if (isContainer(value)) {
    return Object.fromEntries(Object.entries(value).map(([key, child]) => [key, emptyLike(child)]));
  }
  return { string: "", number: 0, boolean: false }[typeof value as string] ?? null;
}

/** Puts a copy right after the value. */
export function duplicateIn(props: Props, path: Path): Props {
  const value = getIn(props, path);
  if (value === undefined) return props;
  const copy = structuredClone(value);
  const step = path.at(-1)!;
  if (typeof step === "number") {
    return update(props, path, (parent) => void (parent as unknown[]).splice(step + 1, 0, copy));
  }
  const parentPath = path.slice(0, -1);
  const parent = getIn(props, parentPath) as Props;
  const name = freshKey(parent, `${step}Copy`);
  const entries = Object.entries(parent).flatMap((entry) =>
    entry[0] === step ? [entry, [name, copy]] : [entry],
  );
  return setIn(props, parentPath, Object.fromEntries(entries));
}

/** Swaps an item with the one `offset` further on; at the ends nothing happens. */
export function moveItem(props: Props, path: Path, offset: number): Props {
  const from = Number(path.at(-1));
  const to = from + offset;
  const items = getIn(props, path.slice(0, -1));
  if (!Array.isArray(items) || to < 0 || to >= items.length) return props;
  const moved = items.with(from, items[to]).with(to, items[from]);
  return setIn(props, path.slice(0, -1), moved);
}
