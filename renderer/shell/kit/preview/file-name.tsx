import { fileName } from "../../../../src/shared/workspace/files.ts";
import { classes } from "../dom/classes.ts";

/** A long name is cut before so many last letters: files of one film differ there. */
const END = 10;

/** The name under a file's card, on one line, with the path as its tooltip. */
export function FileName({ path, className }: { path: string; className: string }) {
  const letters = [...fileName(path)];
  return (
    <p dir="auto" title={path} className={classes("flex whitespace-pre", className)}>
      <span className="overflow-hidden text-ellipsis">{letters.slice(0, -END).join("")}</span>
      {letters.slice(-END).join("")}
    </p>
  );
}
