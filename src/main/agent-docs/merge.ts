/** How the app's part goes into a file that it shares with the user. `existing` is null for a missing file. */
import { fieldsOf, isPlainObject } from "../../shared/base/objects.ts";
import { FILE_SCHEMAS } from "./schemas.ts";

export const BLOCK_BEGIN =
  "<!-- ostrel:begin (managed by Ostrel; edits inside this block are replaced on update) -->";
export const BLOCK_END = "<!-- ostrel:end -->";
const BLOCK_RE = /<!-- ostrel:begin[^>]*-->.*?<!-- ostrel:end -->/s;

export const hasManagedBlock = (text: string | null): boolean => text !== null && BLOCK_RE.test(text);

/** Replaces the file's first block, or puts one on top. The user's text stays. */
export function mergeManagedBlock(existing: string | null, body: string): string {
  const block = `${BLOCK_BEGIN}\n${body.trim()}\n${BLOCK_END}`;
  if (!existing?.trim()) return `${block}\n`;
  if (!hasManagedBlock(existing)) return `${block}\n\n${existing.trimStart()}`;
  // What follows a stray begin marker, up to the block's own, is the user's.
  return existing.replace(
    BLOCK_RE,
    (found) => found.slice(0, found.lastIndexOf("<!-- ostrel:begin")) + block,
  );
}

/** For a file whose part of ours is one line: a user's own file gets the line without a block. */
export function mergeImport(existing: string | null, body: string): string {
  if (existing === null || hasManagedBlock(existing)) return mergeManagedBlock(existing, body);
  return existing.includes(body.trim()) ? existing : `${body.trim()}\n\n${existing}`;
}

export type Merged = { ok: true; text: string } | { ok: false; reason: string };
type Json = Record<string, unknown>;

export const jsonText = (value: unknown): string => `${JSON.stringify(value, null, 2)}\n`;

/** Refuses a file that couldn't be written back without loss. */
export function mergeJsonFile(existing: string | null, apply: (json: Json) => Json): Merged {
  let json: unknown;
  try {
    json = existing?.trim() ? JSON.parse(existing) : {};
  } catch {
    return { ok: false, reason: "it has comments or isn't plain JSON" };
  }
  return isPlainObject(json)
    ? { ok: true, text: jsonText(apply(json)) }
    : { ok: false, reason: "not a JSON object" };
}

const SCHEMA_URL_PREFIX = "./.ostrel/schemas/";

export function withEditorSettings(settings: Json): Json {
  const isOurs = (entry: unknown) => {
    const { url } = fieldsOf(entry);
    return typeof url === "string" && url.startsWith(SCHEMA_URL_PREFIX);
  };
  const listed = settings["json.schemas"];
  const database = { "**/.ostrel/project.db*": true };
  return {
    ...settings,
    "json.schemas": [
      ...(Array.isArray(listed) ? listed.filter((entry) => !isOurs(entry)) : []),
      ...FILE_SCHEMAS.map(({ file, fileMatch }) => ({
        fileMatch: [fileMatch],
        url: SCHEMA_URL_PREFIX + file,
      })),
    ],
    "files.exclude": { ...fieldsOf(settings["files.exclude"]), ...database },
    "search.exclude": { ...fieldsOf(settings["search.exclude"]), ...database, "**/.ostrel/types": true },
  };
}

const COMPILER_DEFAULTS = {
  target: "ES2022",
  module: "ESNext",
  moduleResolution: "Bundler",
  jsx: "react-jsx",
  strict: true,
  noEmit: true,
  // The engine's schema types refer to a validation library, whose own types aren't copied.
  skipLibCheck: true,
  types: [],
};

const TYPE_PATHS = {
  ostrel: ["./.ostrel/types/ostrel/core/index.d.ts"],
  "ostrel/media": ["./.ostrel/types/ostrel/media/index.d.ts"],
  "ostrel/transitions": ["./.ostrel/types/ostrel/transitions/index.d.ts"],
  "ostrel/schema": ["./.ostrel/types/ostrel/schema/index.d.ts"],
  react: ["./.ostrel/types/react/index.d.ts"],
  "react/jsx-runtime": ["./.ostrel/types/react/jsx-runtime.d.ts"],
  "react/jsx-dev-runtime": ["./.ostrel/types/react/jsx-dev-runtime.d.ts"],
  "react-dom": ["./.ostrel/types/react-dom/index.d.ts"],
  csstype: ["./.ostrel/types/csstype/index.d.ts"],
};

/** For outside editors only: the app's own compiler reads no `tsconfig.json`. */
export function withComponentTypes(tsconfig: Json): Json {
  const own = fieldsOf(tsconfig.compilerOptions);
  return {
    ...tsconfig,
    compilerOptions: { ...COMPILER_DEFAULTS, ...own, paths: { ...fieldsOf(own.paths), ...TYPE_PATHS } },
    include: tsconfig.include ?? ["components/**/*", "videos/**/*.tsx"],
  };
}
