import { fieldsOf } from "./objects.ts";

const messageOf = (error: unknown) => (error instanceof Error ? error.message : String(error));

/** The message of whatever was thrown. For a full disk it says what to do, and where when the folder is given. */
export const errorText = (error: unknown, folder?: string): string =>
  isDiskFull(error)
    ? `The disk${folder === undefined ? "" : ` with ${folder}`} is full. Free some space and try again.`
    : messageOf(error);

/** Whether a write failed for lack of space: by its code, or by the words of a child program or the database. */
export const isDiskFull = (error: unknown): boolean =>
  ["ENOSPC", "EDQUOT"].includes(String(fieldsOf(error).code)) ||
  /no space left on device|database or disk is full/i.test(messageOf(error));
