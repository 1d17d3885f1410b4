import type { EditorState } from "@codemirror/state";
import type { EditorView } from "@codemirror/view";

export interface SelectionLines {
  startLine: number;
  endLine: number;
  text: string;
}

/** The whole lines of the main selection. One that ends in front of a line doesn't mean that line. */
export function selectionLines({ doc, selection }: EditorState): SelectionLines {
  const { from, to, empty } = selection.main;
  const end = !empty && doc.lineAt(to).from === to ? to - 1 : to;
  const first = doc.lineAt(from);
  const last = doc.lineAt(Math.max(from, end));
  return { startLine: first.number, endLine: last.number, text: doc.sliceString(first.from, last.to) };
}

/** With it goes what floats at a selection. */
export function collapseSelection(view: EditorView): void {
  view.dispatch({ selection: { anchor: view.state.selection.main.head } });
}

export interface Caret {
  line: number;
  col: number;
}

/** Both counted from 1. */
export function caretOf({ doc, selection }: EditorState): Caret {
  const { head } = selection.main;
  const line = doc.lineAt(head);
  return { line: line.number, col: head - line.from + 1 };
}
