import { showToast } from "../../kit/toast-store.js";
import type { EditorAccess } from "../editor/editor-access.js";
import { editorSelectionText } from "../editor/editor-selection.js";

/** Null, and a word to the user, when nothing is selected. */
export function takeSelection(editor: EditorAccess): string | null {
  const text = editorSelectionText(editor.view());
  if (text) return text;
  showToast("Select some text in the editor first", "info");
  return null;
}
