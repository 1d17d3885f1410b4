import { type EditorState, type Extension, type Range, StateField } from "@codemirror/state";
import { Decoration, type DecorationSet, EditorView } from "@codemirror/view";
import { type NoteNode, parseNote } from "./note-syntax.js";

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

/** These hold whole lines, and their marks a blank. */
const isOfLines = (name: string) => name.startsWith("ATXHeading") || name === "Blockquote";

const hidden = Decoration.replace({});

interface Preview {
  note: NoteNode;
  decorations: DecorationSet;
}

/** Shows a note in its style while it is typed. Its marks show only where the caret is. */
export function notePreview(): Extension {
  return StateField.define<Preview>({
    create: (state) => previewOf(state, parseNote(state.doc.toString())),
    update(preview, { state, docChanged, selection }) {
      if (!docChanged && !selection) return preview;
      return previewOf(state, docChanged ? parseNote(state.doc.toString()) : preview.note);
    },
    provide: (field) => EditorView.decorations.from(field, ({ decorations }) => decorations),
  });
}

function previewOf(state: EditorState, note: NoteNode): Preview {
  const ranges: Range<Decoration>[] = [];
  collect(state, note, ranges);
  return { note, decorations: Decoration.set(ranges, true) };
}

function collect(state: EditorState, node: NoteNode, ranges: Range<Decoration>[]): void {
  const style = node.name === "StrongEmphasis" && node.text === "_" ? "underline" : styles[node.name];
  if (style && node.to > node.from) {
    ranges.push(Decoration.mark({ class: style }).range(node.from, node.to));
    if (!isTouched(state, node)) hideMarks(state, node, ranges);
  }
  for (const child of node.children) collect(state, child, ranges);
}

function isTouched({ doc, selection }: EditorState, { name, from, to }: NoteNode): boolean {
  const start = isOfLines(name) ? doc.lineAt(from).from : from;
  const end = isOfLines(name) ? doc.lineAt(to).to : to;
  return selection.ranges.some((range) => range.from <= end && range.to >= start);
}

function hideMarks({ doc }: EditorState, node: NoteNode, ranges: Range<Decoration>[]): void {
  for (const { name, from, to } of node.children) {
    const isHidden = name.endsWith("Mark") || (name === "URL" && node.name === "Link");
    if (!isHidden || to === from) continue;
    const hasBlank = isOfLines(node.name) && doc.sliceString(to, to + 1) === " ";
    ranges.push(hidden.range(from, hasBlank ? to + 1 : to));
  }
}
