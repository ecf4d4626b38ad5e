/**
 * Values as they travel between a page and the process: copied by structured cloning, in one run of bytes.
 *
 *     length of the text (4 bytes) · whether it has marks (4 bytes) · JSON text · buffers, each on a multiple of 8
 *
 * The text is plain JSON, which browsers read and write fastest. What JSON can't say stands in it as a mark, an
 * object with the single key "~"; buffers lie behind the text as they are. A value can't contain itself.
 */

type Mark = { "~": [kind: string, ...details: unknown[]] };

const HEAD = 8;
const DEEPEST = 2000;
const VIEW = /^(DataView|(Big)?(Int|Uint|Float)\d+(Clamped)?Array)$/;
const aligned = (length: number) => (length + 7) & ~7;

/** Throws a sentence when the value holds something that can't be copied, such as a function. */
export function encode(value: unknown): Uint8Array<ArrayBuffer> {
  const buffers: { at: number; bytes: Uint8Array }[] = [];
  let end = 0;
  let marked = false;

  const mark = (kind: string, ...details: unknown[]): Mark => {
    marked = true;
    return { "~": [kind, ...details] };
  };
  const markBuffer = (kind: string, bytes: Uint8Array) => {
    const at = end;
    buffers.push({ at, bytes });
    end = aligned(at + bytes.length);
    return mark("buffer", kind, at, bytes.length);
  };

  /** The value itself when JSON can say it, so that plain values aren't copied. */
  const prepare = (value: unknown, depth: number): unknown => {
    switch (typeof value) {
      case "string":
      case "boolean":
        return value;
      case "number":
        if (Number.isFinite(value) && !Object.is(value, -0)) return value;
        return mark("number", Object.is(value, -0) ? "-0" : String(value));
      case "undefined":
        return mark("undefined");
      case "bigint":
        return mark("bigint", String(value));
      case "object":
        if (value === null) return null;
        if (depth > DEEPEST) throw new TypeError("A value that contains itself can't be sent.");
        if (Array.isArray(value)) return prepareList(value, depth + 1);
        if (Object.getPrototypeOf(value) === Object.prototype) return prepareRecord(value, depth + 1);
        return prepareObject(value, depth + 1);
      default:
        throw new TypeError(`A ${typeof value} can't be sent between a page and the process.`);
    }
  };
  const prepareList = (list: readonly unknown[], depth: number) => {
    let copy: unknown[] | undefined;
    for (let index = 0; index < list.length; index++) {
      const prepared = prepare(list[index], depth);
      if (prepared !== list[index]) (copy ??= [...list])[index] = prepared;
    }
    return copy ?? list;
  };
  const prepareRecord = (record: object, depth: number) => {
    let copy: Record<string, unknown> | undefined;
    for (const [key, value] of Object.entries(record)) {
      const prepared = prepare(value, depth);
      if (prepared !== value) (copy ??= bare(record))[key] = prepared;
    }
    const result = copy ?? record;
    return Object.hasOwn(record, "~") ? mark("record", Object.entries(result)) : result;
  };
  const prepareObject = (value: object, depth: number): unknown => {
    if (ArrayBuffer.isView(value)) {
      const bytes = new Uint8Array(value.buffer, value.byteOffset, value.byteLength);
      return markBuffer(kindOf(value), bytes);
    }
    switch (kindOf(value)) {
      case "ArrayBuffer":
        return markBuffer("ArrayBuffer", new Uint8Array(value as ArrayBuffer));
      case "Date":
        return mark("date", prepare((value as Date).getTime(), depth));
      case "Map":
        return mark("map", prepareList([...(value as Map<unknown, unknown>)], depth));
      case "Set":
        return mark("set", prepareList([...(value as Set<unknown>)], depth));
      case "Error":
      case "DOMException":
        return mark("error", (value as Error).message);
      case "Object":
        return prepareRecord(bare(value), depth);
      default:
        throw new TypeError(`A ${kindOf(value)} can't be sent between a page and the process.`);
    }
  };

  const text = new TextEncoder().encode(JSON.stringify(prepare(value, 0)));
  const start = aligned(HEAD + text.length);
  const result = new Uint8Array(start + end);
  const head = new DataView(result.buffer);
  head.setUint32(0, text.length, true);
  head.setUint32(4, marked ? 1 : 0, true);
  result.set(text, HEAD);
  for (const { at, bytes } of buffers) result.set(bytes, start + at);
  return result;
}

/**
 * A fresh copy of what was encoded: nothing in it shares memory with the message. A long message may come in
 * parts, as a connection delivers it, and then needs no joining.
 */
export function decode(message: Uint8Array | ArrayBuffer | readonly Uint8Array[]): unknown {
  const parts = message instanceof ArrayBuffer ? [new Uint8Array(message)] : [message].flat();
  const head = new DataView(copyOf(parts, 0, HEAD).buffer);
  const length = head.getUint32(0, true);
  const start = aligned(HEAD + length);
  const value: unknown = JSON.parse(new TextDecoder().decode(copyOf(parts, HEAD, HEAD + length)));

  const restore = (value: unknown): unknown => {
    if (typeof value !== "object" || value === null) return value;
    if (Object.hasOwn(value, "~")) return restoreMark((value as Mark)["~"]);
    const entries = value as Record<string, unknown>;
    for (const key of Object.keys(entries)) entries[key] = restore(entries[key]);
    return value;
  };
  const restoreMark = ([kind, ...details]: Mark["~"]): unknown => {
    const [detail] = details;
    switch (kind) {
      case "undefined":
        return undefined;
      case "number":
        return Number(detail);
      case "bigint":
        return BigInt(detail as string);
      case "date":
        return new Date(restore(detail) as number);
      case "map":
        return new Map(restore(detail) as [unknown, unknown][]);
      case "set":
        return new Set(restore(detail) as unknown[]);
      case "error":
        return new Error(detail as string);
      case "record":
        return Object.fromEntries(
          (detail as [string, unknown][]).map(([key, value]) => [key, restore(value)]),
        );
      case "buffer":
        return restoreBuffer(...(details as [string, number, number]));
      default:
        throw new TypeError(`A message holds an unknown mark: ${kind}`);
    }
  };
  const restoreBuffer = (kind: string, at: number, length: number) => {
    const { buffer } = copyOf(parts, start + at, start + at + length);
    if (kind === "ArrayBuffer") return buffer;
    if (!VIEW.test(kind)) throw new TypeError(`A message holds an unknown kind of bytes: ${kind}`);
    const View = (globalThis as unknown as Record<string, new (buffer: ArrayBuffer) => ArrayBufferView>)[
      kind
    ];
    return new View!(buffer);
  };

  return head.getUint32(4, true) ? restore(value) : value;
}

function copyOf(parts: readonly Uint8Array[], start: number, end: number): Uint8Array<ArrayBuffer> {
  const copy = new Uint8Array(end - start);
  let at = -start;
  for (const part of parts) {
    if (at + part.length > 0 && at < copy.length) {
      copy.set(part.subarray(Math.max(0, -at), copy.length - at), Math.max(0, at));
    }
    at += part.length;
  }
  return copy;
}

/** The built-in kind, also of an object from another frame. */
const kindOf = (value: object) => Object.prototype.toString.call(value).slice(8, -1);

/** A copy of an object's own fields that inherits nothing, so that any key is an ordinary one. */
const bare = (value: object): Record<string, unknown> => Object.assign(Object.create(null), value);
