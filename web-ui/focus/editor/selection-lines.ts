import type { EditorState } from "@codemirror/state";
import type { EditorView } from "@codemirror/view";

export interface SelectionLines {
  startLine: number;
  endLine: number;
  text: string;
}

/**
 * Returns the whole lines of the main selection. If the selection ends at the start of a line, that line isn't
 * included.
 */
export function selectionLines({ doc, selection }: EditorState): SelectionLines {
  const { from, to, empty } = selection.main;
  const end = !empty && doc.lineAt(to).from === to ? to - 1 : to;
  const first = doc.lineAt(from);
  const last = doc.lineAt(Math.max(from, end));
  return { startLine: first.number, endLine: last.number, text: doc.sliceString(first.from, last.to) };
}

/** Clears the selection, which also hides the comment button next to it. */
export function collapseSelection(view: EditorView): void {
  view.dispatch({ selection: { anchor: view.state.selection.main.head } });
}

export interface Caret {
  line: number;
  col: number;
}

/** Returns the position of the caret. Line and column start at 1. */
export function caretOf({ doc, selection }: EditorState): Caret {
  const { head } = selection.main;
  const line = doc.lineAt(head);
  return { line: line.number, col: head - line.from + 1 };
}
