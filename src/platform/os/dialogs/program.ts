import type { Dialogs } from "../../contract.ts";
import type { Outcome } from "../program.ts";

type Options<Method extends keyof Dialogs> = Omit<Parameters<Dialogs[Method]>[0], "parent">;
export type OpenOptions = Options<"open">;
export type SaveOptions = Options<"save">;
export type MessageOptions = Options<"message"> & { buttons: string[]; cancel: number };

/** The system's own program for dialogs. */
export interface DialogProgram {
  /** It asks by itself before the name that was typed replaces a file. */
  asksToReplace(run: Run): Promise<boolean>;
  open(options: OpenOptions, run: Run): Promise<string[] | null>;
  save(options: SaveOptions, run: Run): Promise<string | null>;
  message(options: MessageOptions, run: Run): Promise<number>;
}

export type Run = (
  program: string,
  args: readonly string[],
  env?: Record<string, string>,
) => Promise<Outcome>;

/** For programs that answer 0 with the choice, and 1 when cancelled. */
export function choice({ code, output, errors }: Outcome): string | null {
  if (code === 0) return output.replace(/\r?\n$/, "");
  if (code === 1) return null;
  throw new Error(`The dialog couldn't be shown. ${errors.trim()}`.trim());
}
