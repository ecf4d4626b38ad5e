import { HighlightStyle, syntaxHighlighting } from "@codemirror/language";
import { EditorState } from "@codemirror/state";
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
  ".cm-tooltip": {
    overflow: "hidden",
    border: "none",
    borderRadius: "var(--radius-md)",
    backgroundColor: "var(--raised)",
    color: "var(--ink)",
    boxShadow: "var(--shadow-menu)",
  },
  ".cm-tooltip.cm-tooltip-autocomplete > ul": { fontFamily: "var(--font-mono)" },
  ".cm-tooltip.cm-tooltip-autocomplete > ul > li": { padding: "3px 10px 3px 6px" },
  ".cm-tooltip-autocomplete > ul > li[aria-selected]": {
    backgroundColor: "var(--accent-soft)",
    color: "var(--ink)",
  },
  ".cm-panels, .cm-panels-bottom": {
    borderTop: "1px solid var(--line)",
    backgroundColor: "var(--panel)",
    color: "var(--ink)",
  },
  ".cm-panel.cm-search, .cm-panel.cm-gotoLine": {
    padding: "8px 32px 6px 12px",
    font: "12px var(--font-sans)",
  },
  ".cm-panel.cm-search label": {
    display: "inline-flex",
    alignItems: "center",
    gap: "5px",
    height: "24px",
    margin: "0 0 4px 8px",
    fontSize: "12px",
    verticalAlign: "middle",
  },
  ".cm-panel input[type=checkbox]": { margin: "0", accentColor: "var(--accent)" },
  ".cm-panel .cm-textfield, .cm-panel .cm-button": {
    height: "24px",
    margin: "0 4px 4px 0",
    padding: "0 8px",
    border: "1px solid var(--line-strong)",
    borderRadius: "var(--radius-sm)",
    fontSize: "12px",
  },
  ".cm-panel .cm-textfield": { width: "180px", backgroundColor: "var(--field)" },
  ".cm-panel .cm-textfield:focus": {
    outline: "none",
    borderColor: "var(--accent)",
    boxShadow: "0 0 0 2px var(--accent-ring)",
  },
  ".cm-panel .cm-button": { background: "var(--raised)", color: "var(--ink)", fontWeight: "500" },
  ".cm-panel .cm-button:hover": { borderColor: "var(--faint)" },
  ".cm-panel .cm-button:active": { background: "var(--press)" },
  ".cm-panel.cm-search [name=close], .cm-panel .cm-dialog-close": {
    top: "8px",
    right: "8px",
    width: "24px",
    height: "24px",
    color: "var(--muted)",
    fontSize: "16px",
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

const words = EditorState.phrases.of({
  next: "Next",
  previous: "Previous",
  all: "Select all",
  "match case": "Match case",
  regexp: "Pattern",
  "by word": "Whole words",
  replace: "Replace",
  "replace all": "Replace all",
});

/** The code editor in the page's own colours and words, for either theme. */
export const codeLook = [theme, syntaxHighlighting(colours), words];
