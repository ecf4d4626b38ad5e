/** Where in a component an error happened, and which failures are the compiler's own. */
import type { StageError } from "./stage-protocol.ts";
import type { ModuleId } from "./studio-protocol.ts";

// ── Where a component's error happened ──────────────────────────────────────────────────────────────────

const SCRIPT_SCHEME = "qx-component://";

/**
 * The name under which the stage runs a compiled component, so that stack traces tell where they come from.
 * Nothing is ever loaded from it. What would end the name within a stack line is escaped as well.
 */
export const componentScriptName = (id: ModuleId): string =>
  SCRIPT_SCHEME +
  encodeURI(id).replace(/[():]/g, (sign) => `%${sign.charCodeAt(0).toString(16).toUpperCase()}`);

export interface StackPosition {
  module: ModuleId;
  /** In the compiled code, counted from 1. */
  line: number;
  column: number;
}

/** The places in compiled components that a stack trace names, innermost first. */
export function componentPositions(stack: string): StackPosition[] {
  const positions: StackPosition[] = [];
  for (const [, name, line, column] of stack.matchAll(/qx-component:\/\/([^\s):]+\.[a-z]+):(\d+):(\d+)/g)) {
    try {
      positions.push({ module: decodeURIComponent(name!), line: Number(line), column: Number(column) });
    } catch {
      // A stray "%": not a name that the stage gave.
    }
  }
  return positions;
}

/** A number by itself, and not one in a name or an address. */
const NUMBER = /(?<![\w/.-])-?\d+(\.\d+)?(e[+-]?\d+)?(?!\.?\d|\.\w)/g;

/** The same for problems that differ only in a number, such as one that follows the frame. */
export const problemKey = ({ kind, module, clipId, file, message }: StageError): string =>
  [kind, module, clipId, file, message.replace(NUMBER, "0")].map((part) => part ?? "").join("|");

// ── When the compiler itself fails ──────────────────────────────────────────────────────────────────────

const COMPILER_CRASH = /spawn ENOTDIR|service is no longer running|service was stopped/i;

export const isCompilerCrash = (text: string): boolean => COMPILER_CRASH.test(text);

/** What to tell about a failure that no component is to blame for; null when it is another kind of failure. */
export const describeCompilerCrash = (text: string): string | null =>
  isCompilerCrash(text)
    ? "The component compiler couldn't start. This isn't a mistake in the component. Ask the assistant to check the preview again."
    : null;
