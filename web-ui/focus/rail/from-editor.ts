import { showToast } from "../../kit/toast-store.js";
import type { EditorAccess } from "../editor/editor-access.js";
import { editorSelectionText } from "../editor/editor-selection.js";

/** Returns the selected text. If nothing is selected, tells the user and returns null. */
export function takeSelection(editor: EditorAccess): string | null {
  const text = editorSelectionText(editor.view());
  if (text) return text;
  showToast("Select some text in the editor first", "info");
  return null;
}
