/*
 * Turns the page's CSS variables into CodeMirror's look: a stylesheet for the parts of the editor,
 * a highlight style for code, and another for mistakes. The browser resolves the variables, so
 * changing them recolours open editors without building the extensions again. The stylesheet and
 * the first highlight style form the theme for excerpts. The full theme contains that one and adds
 * the mistakes, so a change to the base shows in both.
 */
import { HighlightStyle, syntaxHighlighting } from "@codemirror/language";
import type { Extension } from "@codemirror/state";
import { EditorView } from "@codemirror/view";
import { tags as t } from "@lezer/highlight";

/**
 * `color("keyword")` gives `var(--syntax-keyword)`. There is no fallback: if the variable isn't
 * defined, the text takes the colour of what surrounds it.
 */
const color = (role: string) => `var(--syntax-${role})`;
/**
 * Mixing with transparent makes the percentage an opacity: at 25, an opaque tone covers a quarter
 * of what lies beneath it. Tints can therefore lie on top of each other.
 */
const tint = (tone: string, percent: number) => `color-mix(in srgb, ${tone} ${percent}%, transparent)`;

/**
 * Also fills the gutters, which need a background of their own because long lines scroll beneath
 * them.
 */
const BACKGROUND = "var(--editor-bg, var(--color-bg))";
/**
 * Tints the active line as well, so that line gets lighter where the text is light and darker
 * where it is dark.
 */
const TEXT = "var(--editor-fg, var(--text-color-ink))";
/**
 * The 38 % belongs to the fallback. A palette that sets `--editor-selection` gets exactly that
 * colour while the editor has the focus, whereas the blurred selection weakens it to 22 % by
 * default.
 */
const SELECTION = `var(--editor-selection, ${tint("var(--color-accent)", 38)})`;
/** Keeps the selection visible while the focus is in a terminal. */
const BLURRED_SELECTION =
  "color-mix(in srgb, var(--editor-selection, var(--color-accent)) var(--editor-selection-blurred, 22%), transparent)";

/**
 * "&" stands for the editor's root element. The selector for the focused selection repeats the
 * long path of CodeMirror's base theme, because a shorter one would lose to it, and its length
 * also lets it win over the blurred rule that follows. The active line must stay translucent,
 * since the selection is drawn behind the text and would otherwise be hidden there. The font size
 * and line height make rows of 12.5 × 1.6 = 20 whole pixels.
 */
const look = EditorView.theme({
  // `isolation` keeps the editor's own panels and tooltips below the page's menus and dialogs.
  "&": {
    height: "100%",
    isolation: "isolate",
    fontSize: "12.5px",
    backgroundColor: BACKGROUND,
    color: TEXT,
  },
  "&.cm-focused": { outline: "none" },
  ".cm-scroller": { fontFamily: "var(--font-mono)", lineHeight: "1.6", fontVariantLigatures: "none" },
  ".cm-content": { caretColor: "var(--editor-cursor, var(--color-accent))" },
  ".cm-cursor, .cm-dropCursor": { borderLeftColor: "var(--editor-cursor, var(--color-accent))" },
  "&.cm-focused > .cm-scroller > .cm-selectionLayer .cm-selectionBackground": { background: SELECTION },
  ".cm-selectionBackground": { background: BLURRED_SELECTION },
  ".cm-content ::selection": { backgroundColor: SELECTION },
  ".cm-activeLine": { backgroundColor: tint(TEXT, 4) },
  ".cm-activeLineGutter": { backgroundColor: tint(TEXT, 4), color: TEXT },
  ".cm-gutters": {
    backgroundColor: BACKGROUND,
    color: "var(--editor-gutter, var(--text-color-faint))",
    border: "none",
  },
  "&.cm-focused .cm-matchingBracket": {
    backgroundColor: "var(--color-accent-soft)",
    outline: "1px solid var(--color-accent)",
  },
  ".cm-selectionMatch": { backgroundColor: tint("var(--color-review)", 18) },
  ".cm-searchMatch": { backgroundColor: tint("var(--color-warn)", 25) },
  ".cm-searchMatch-selected": { backgroundColor: tint("var(--color-warn)", 45) },
  ".cm-panels": {
    backgroundColor: "var(--color-surface-1)",
    color: "var(--text-color-ink)",
    borderColor: "var(--color-hairline)",
  },
  ".cm-panel.cm-search": { fontFamily: "var(--font-sans)", padding: "0.375rem 0.5rem" },
  // Set the size on the controls themselves, because by default it is a fraction of the editor's font size.
  ".cm-panel .cm-textfield, .cm-panel .cm-button, .cm-panel.cm-search label": { fontSize: "0.8125rem" },
  ".cm-panel.cm-search label": { display: "inline-flex", alignItems: "center", gap: "0.25rem" },
  ".cm-panel.cm-search [name=close]": { fontSize: "1rem" },
  ".cm-textfield": {
    backgroundColor: "var(--color-surface-2)",
    color: "var(--text-color-ink)",
    border: "1px solid var(--color-hairline-strong)",
    borderRadius: "var(--radius-control)",
  },
  ".cm-button": {
    backgroundImage: "none",
    backgroundColor: "var(--color-surface-2)",
    color: "var(--text-color-ink)",
    border: "1px solid var(--color-hairline-strong)",
    borderRadius: "var(--radius-control)",
  },
  ".cm-tooltip": {
    backgroundColor: "var(--color-elev)",
    color: "var(--text-color-ink)",
    border: "1px solid var(--color-hairline-strong)",
    borderRadius: "var(--radius-control)",
  },
  ".cm-collapsedLines": {
    background: "var(--color-surface-2)",
    color: "var(--text-color-muted)",
    fontFamily: "var(--font-sans)",
  },
  // Removes the default symbols, because not every machine has a font with them.
  ".cm-collapsedLines::before, .cm-collapsedLines::after": { content: "none" },
  ".cm-collapsedLines:is(button)": {
    display: "block",
    width: "100%",
    textAlign: "left",
    fontSize: "inherit",
  },
  // The 12 % must be the same as `CHANGED_TINT` in theme/palette-variables.ts, which makes code readable on these tints
  // in every palette.
  "&.cm-merge-b .cm-changedLine, .cm-changedLine": { backgroundColor: tint("var(--color-running)", 12) },
  "&.cm-merge-a .cm-changedLine, .cm-changedLine.cm-gone, .cm-removedLines": {
    backgroundColor: tint("var(--color-blocked)", 12),
  },
  ".cm-changedWord": {
    textDecoration: `underline 1px ${tint("var(--color-running)", 80)}`,
    textUnderlineOffset: "3px",
  },
  "&.cm-merge-a .cm-changedWord, .cm-removedLines .cm-changedWord": {
    textDecorationColor: tint("var(--color-blocked)", 80),
  },
  ".cm-foldPlaceholder": { backgroundColor: "var(--color-surface-2)", color: "inherit", border: "none" },
});

/**
 * The most specific tag wins, whatever the order of the rules: a function's name takes the
 * "function" colour and not that of `t.variableName`. A tag without a rule falls back to its more
 * general one. CodeMirror translates the older token names of stream modes, so "variable-2"
 * becomes `t.special(t.variableName)` and gets the "tag" colour here.
 */
const highlighting = HighlightStyle.define([
  {
    tag: [t.keyword, t.controlKeyword, t.moduleKeyword, t.operatorKeyword, t.definitionKeyword, t.modifier],
    color: color("keyword"),
  },
  { tag: [t.string, t.special(t.string), t.regexp, t.character], color: color("string") },
  {
    tag: [t.function(t.variableName), t.function(t.propertyName), t.macroName],
    color: color("function"),
  },
  { tag: [t.typeName, t.className, t.namespace, t.standard(t.typeName)], color: color("type") },
  {
    tag: [t.comment, t.lineComment, t.blockComment, t.docComment],
    color: color("comment"),
    fontStyle: "italic",
  },
  { tag: [t.number, t.bool, t.null, t.atom, t.unit], color: color("number") },
  {
    tag: [t.operator, t.derefOperator, t.arithmeticOperator, t.logicOperator, t.compareOperator],
    color: color("operator"),
  },
  { tag: [t.propertyName, t.attributeName], color: color("property") },
  { tag: [t.tagName, t.special(t.variableName)], color: color("tag") },
  { tag: [t.variableName, t.self], color: color("variable") },
  { tag: [t.meta, t.annotation, t.processingInstruction], color: color("meta") },
  { tag: t.heading, color: color("function"), fontWeight: "bold" },
  { tag: t.labelName, color: color("function"), fontWeight: "600" },
  { tag: t.link, color: color("string"), textDecoration: "underline" },
  { tag: t.emphasis, fontStyle: "italic" },
  { tag: t.strong, fontWeight: "bold" },
  { tag: t.inserted, color: "var(--text-color-running)" },
  { tag: t.deleted, color: "var(--text-color-blocked)" },
]);

/**
 * Has a background besides the colour, because a mistake can consist of spaces alone, such as
 * those before a recipe in a makefile, where a text colour wouldn't show.
 */
const mistakes = HighlightStyle.define([
  { tag: t.invalid, color: color("invalid"), backgroundColor: tint(color("invalid"), 22) },
]);

/**
 * The look of editors that show only parts of a file. It doesn't mark mistakes, because a closing tag may belong to an
 * opening one that is left out.
 */
export const excerptTheme: Extension = [look, syntaxHighlighting(highlighting)];

/** The look of every editor on the Focus screen. */
export const focusEditorTheme: Extension = [excerptTheme, syntaxHighlighting(mistakes)];
