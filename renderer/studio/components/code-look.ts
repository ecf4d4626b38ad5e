import { HighlightStyle, syntaxHighlighting } from "@codemirror/language";
import { EditorView } from "@codemirror/view";
import { tags } from "@lezer/highlight";

const tint = (colour: string, percent: number) => `color-mix(in oklab, ${colour} ${percent}%, transparent)`;

/** The accent's blue neighbour, as light or dark as the theme has that. */
const BLUE = "oklch(from var(--accent-ink) l c 255)";

const theme = EditorView.theme({
  "&": { height: "100%", backgroundColor: "var(--canvas)", color: "var(--ink)", fontSize: "12.5px" },
  "&.cm-focused": { outline: "none" },
  ".cm-scroller": { fontFamily: "var(--font-mono)", lineHeight: "1.6", fontVariantLigatures: "none" },
  ".cm-content": { caretColor: "var(--accent-ink)", padding: "8px 0" },
  ".cm-cursor, .cm-dropCursor": { borderLeft: "2px solid var(--accent-ink)" },
  ".cm-gutters": {
    backgroundColor: "var(--panel)",
    color: "var(--faint)",
    borderRight: "1px solid var(--line)",
  },
  ".cm-activeLine": { backgroundColor: "var(--hover)" },
  ".cm-activeLineGutter": { backgroundColor: "var(--press)", color: "var(--ink)" },
  "&.cm-focused > .cm-scroller > .cm-selectionLayer .cm-selectionBackground, .cm-selectionBackground, .cm-selectionMatch, &.cm-focused .cm-matchingBracket":
    { backgroundColor: tint("var(--accent)", 26) },
  ".cm-searchMatch": { backgroundColor: tint("var(--warning)", 30) },
  ".cm-searchMatch-selected": { backgroundColor: tint("var(--warning)", 55) },
  ".cm-tooltip, .cm-panels": {
    backgroundColor: "var(--raised)",
    color: "var(--ink)",
    border: "1px solid var(--line)",
  },
  ".cm-tooltip-autocomplete > ul > li[aria-selected]": {
    backgroundColor: "var(--accent-soft)",
    color: "var(--ink)",
  },
});

const colours = HighlightStyle.define([
  {
    tag: [tags.keyword, tags.controlKeyword, tags.moduleKeyword, tags.operatorKeyword],
    color: "var(--accent-ink)",
  },
  { tag: [tags.typeName, tags.className, tags.namespace, tags.tagName, tags.angleBracket], color: BLUE },
  {
    tag: [tags.attributeName, tags.propertyName, tags.number, tags.bool, tags.null, tags.atom],
    color: "var(--warning-ink)",
  },
  { tag: [tags.string, tags.special(tags.string), tags.regexp], color: "var(--success-ink)" },
  {
    tag: [tags.function(tags.variableName), tags.function(tags.propertyName)],
    color: "var(--ink)",
    fontWeight: "600",
  },
  { tag: tags.comment, color: "var(--muted)", fontStyle: "italic" },
  { tag: [tags.operator, tags.punctuation, tags.bracket], color: "var(--muted)" },
  { tag: tags.invalid, color: "var(--danger-ink)" },
]);

/** The code editor in the page's own colours, for either theme. */
export const codeLook = [theme, syntaxHighlighting(colours)];
