import { defineLanguageFacet, ensureSyntaxTree, Language, syntaxTree } from "@codemirror/language";
import { type EditorState, type Extension, type Range, StateField } from "@codemirror/state";
import { Decoration, type DecorationSet, EditorView } from "@codemirror/view";
import { addressOf, MAX_DEPTH, type NoteNode, noteParser, wordsOf } from "./note-syntax.js";

/**
 * After this time, a long note is formatted only as far as it has been parsed. Its remaining text is formatted later.
 */
const MAX_PARSE_MS = 50;

const styles: Record<string, string> = {
  Emphasis: "italic",
  StrongEmphasis: "font-bold",
  Strikethrough: "line-through",
  InlineCode: "rounded-control bg-elev px-1 font-mono",
  Link: "text-accent underline underline-offset-2",
  ATXHeading1: "text-[1.25em] font-bold",
  ATXHeading2: "text-[1.1em] font-bold",
  ATXHeading3: "font-bold",
  Blockquote: "text-muted",
};

const hidden = Decoration.replace({});

const noteLanguage = new Language(defineLanguageFacet(), noteParser);

const preview = StateField.define<DecorationSet>({
  create: decorate,
  update(shown, { startState, state, docChanged, selection }) {
    const isSame = !docChanged && !selection && syntaxTree(startState) === syntaxTree(state);
    return isSame ? shown : decorate(state);
  },
  provide: (field) => EditorView.decorations.from(field),
});

/** Formats a note's Markdown while the user types. Characters such as "**" are only visible where the caret is. */
export const notePreview: Extension = [noteLanguage, preview];

function decorate(state: EditorState): DecorationSet {
  const { doc } = state;
  const ranges: Range<Decoration>[] = [];
  const hide = (from: number, to: number) => {
    if (to > from) ranges.push(hidden.range(from, to));
  };
  const hideWithBlank = (from: number, to: number) =>
    hide(from, doc.sliceString(to, to + 1) === " " ? to + 1 : to);
  /** For each quote around the current node, outermost first, whether the caret is in it. */
  const quotes: boolean[] = [];
  let depth = 0;

  const tree = ensureSyntaxTree(state, doc.length, MAX_PARSE_MS) ?? syntaxTree(state);
  tree.iterate({
    enter(syntaxNode) {
      const { name, from, to } = syntaxNode;
      if (depth >= MAX_DEPTH) return false;
      depth += 1;
      if (name === "QuoteMark") {
        // From a paragraph's second line on, the parser doesn't say to which of several nested quotes a ">" belongs.
        // Count the ">" characters to its left to find out.
        const outer = doc.sliceString(doc.lineAt(from).from, from).split(">").length - 1;
        if (quotes[outer] === false) hideWithBlank(from, to);
      }
      const style = styles[name];
      if (!style || from === to) return true;
      const { node } = syntaxNode;
      if (name === "Link" && !addressOf(node)) return true;
      const isUnderlined = name === "StrongEmphasis" && doc.sliceString(from, from + 1) === "_";
      ranges.push(Decoration.mark({ class: isUnderlined ? "underline" : style }).range(from, to));
      const isTouched = touches(state, node);
      if (name === "Blockquote") {
        quotes.push(isTouched);
      } else if (!isTouched) {
        const words = wordsOf(node);
        if (name.startsWith("ATXHeading")) hideWithBlank(from, words.from);
        else hide(from, words.from);
        hide(words.to, to);
      }
      return true;
    },
    leave({ name }) {
      depth -= 1;
      if (name === "Blockquote") quotes.pop();
    },
  });
  return Decoration.set(ranges, true);
}

/** Whether the caret touches a node. Headings and quotes count with their whole lines. */
function touches({ doc, selection }: EditorState, { name, from, to }: NoteNode): boolean {
  const isOfLines = name.startsWith("ATXHeading") || name === "Blockquote";
  const start = isOfLines ? doc.lineAt(from).from : from;
  const end = isOfLines ? doc.lineAt(to).to : to;
  return selection.ranges.some((range) => range.from <= end && range.to >= start);
}
