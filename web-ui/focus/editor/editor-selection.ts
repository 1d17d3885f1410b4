import type { EditorView } from "@codemirror/view";

/** Empty without an editor, and when nothing is selected. */
export function editorSelectionText(view: EditorView | null): string {
  if (!view) return "";
  const { from, to } = view.state.selection.main;
  return view.state.sliceDoc(from, to);
}

/** False when nobody may write there. */
export function replaceEditorSelection(view: EditorView | null, text: string): boolean {
  if (!view || view.state.readOnly) return false;
  view.dispatch(view.state.replaceSelection(text));
  view.focus();
  return true;
}
