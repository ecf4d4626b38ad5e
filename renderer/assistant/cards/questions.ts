import { fieldsOf } from "../../../src/shared/base/objects.ts";
import { recordsOf, textOf, type QuestionAnswer } from "../conversation/messages.ts";

export interface Question {
  question: string;
  context: string;
  options: { label: string; description: string }[];
}

/** Reads the arguments of a question; what is missing is empty. */
export function readQuestion(input: unknown): Question {
  const { question, context, options } = fieldsOf(input);
  return {
    question: textOf(question),
    context: textOf(context),
    options: recordsOf(options).map(({ label, description }) => ({
      label: textOf(label),
      description: textOf(description),
    })),
  };
}

/** The reply so far. Choosing empties the text and typing clears the choice, so at most one of them holds it. */
export interface AnswerDraft {
  selected: number | null;
  text: string;
}

const A = "A".charCodeAt(0);

export const optionLetter = (index: number) => String.fromCharCode(A + index);

export function optionForKey(key: string, count: number): number | null {
  const index = key.toUpperCase().charCodeAt(0) - A;
  return key.length === 1 && index >= 0 && index < count ? index : null;
}

/** Where an arrow key leads from the selected option, round and round. */
export function optionForArrow(key: string, selected: number | null, count: number): number | null {
  if (count === 0) return null;
  if (key === "ArrowDown") return ((selected ?? -1) + 1) % count;
  return key === "ArrowUp" ? ((selected ?? 0) - 1 + count) % count : null;
}

export function draftAnswer(
  { selected, text }: AnswerDraft,
  options: Question["options"],
): QuestionAnswer | null {
  if (text.trim()) return { answer: "text", text: text.trim() };
  const option = selected === null ? undefined : options[selected];
  return option ? { answer: "option", label: option.label } : null;
}
