import { fieldsOf } from "./objects.ts";

/** The message of whatever was thrown. */
export const errorText = (error: unknown): string => (error instanceof Error ? error.message : String(error));

/** Whether a write failed for lack of space: by its code, or by the words in which a child program reports it. */
export const isDiskFull = (error: unknown): boolean =>
  ["ENOSPC", "EDQUOT"].includes(String(fieldsOf(error).code)) ||
  /no space left on device/i.test(errorText(error));

/** Like `errorText`, but for a full disk it says what to do. */
export const writeErrorText = (error: unknown): string =>
  isDiskFull(error) ? "The disk is full. Free some space and try again." : errorText(error);
