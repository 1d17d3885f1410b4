import type { EditorState } from "@codemirror/state";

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
