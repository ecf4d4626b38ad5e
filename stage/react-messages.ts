/**
 * React's production build names its errors by number only. These are the ones that a component's author can
 * cause; `$1` stands for what React tells about the case.
 */
const MESSAGES: Record<string, string> = {
  31: "An object can't be drawn ($1). Draw one of its fields, or a list of elements.",
  61: 'dangerouslySetInnerHTML takes { __html: "…" }.',
  62: 'The style prop takes an object, such as style={{ color: "red" }}, not a text.',
  130: "An element's type is $1. The component may not be exported, or a default import is mixed up with a named one.",
  137: "<$1> can't have children.",
  185: "The component sets its state at every update, without end. Derive values from the frame instead.",
  300: "The component called fewer hooks than at the frame before. Call hooks before any early return.",
  301: "The component sets its state while it is drawn, without end. Derive values from the frame instead.",
  310: "The component called more hooks than at the frame before. Call hooks before any early return.",
  321: "A hook was called outside a component. Hooks belong at the top of a component's function.",
  482: "A component can't be an async function.",
};

export function plainMessage(message: string): string {
  const [, number = "", query = ""] =
    /^Minified React error #(\d+); visit \S+?(?:\?(\S*))? for /.exec(message) ?? [];
  const [about = ""] = new URLSearchParams(query).getAll("args[]");
  return MESSAGES[number]?.replace("$1", () => about) ?? message;
}
