import { fieldsOf } from "../../../src/shared/base/objects.ts";
import { textOf } from "../conversation/messages.ts";

/** The result of generating a concept still. `concept` is its description. */
export type ConceptOutput = { path: string; video: string; concept: string } & Record<string, unknown>;

export const isConceptOutput = (output: unknown): output is ConceptOutput =>
  ["path", "video", "concept"].every((field) => typeof fieldsOf(output)[field] === "string");

export const conceptMeta = ({ aspect, duration, label }: ConceptOutput) =>
  [aspect, duration, label].filter(textOf).join(" · ");

/** Whether a reference is a copy of the concept: it has the same name, or that name with a number as in "a-2.png". */
export function isAttachedCopy(name: string, conceptPath: string): boolean {
  const base = conceptPath.split("/").at(-1)!;
  const dot = base.lastIndexOf(".");
  const [stem, ending] = dot > 0 ? [base.slice(0, dot), base.slice(dot)] : [base, ""];
  const between = name.slice(stem.length, name.length - ending.length);
  return name === stem + between + ending && /^(-\d+)?$/.test(between);
}
