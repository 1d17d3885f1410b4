import type { EditorView } from "@codemirror/view";

/** Returns the selected text. Empty if there is no editor or nothing is selected. */
export function editorSelectionText(view: EditorView | null): string {
  if (!view) return "";
  const { from, to } = view.state.selection.main;
  return view.state.sliceDoc(from, to);
}

/** Replaces the selected text. Returns false if there is no editor, or if it is read-only. */
export function replaceEditorSelection(view: EditorView | null, text: string): boolean {
  if (!view || view.state.readOnly) return false;
  view.dispatch(view.state.replaceSelection(text));
  view.focus();
  return true;
}
