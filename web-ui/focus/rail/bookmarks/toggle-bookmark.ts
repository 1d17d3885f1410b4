/*
 * Toggles a bookmark on the server and hands the returned session to `keepSession`. A failed
 * request ends in a toast, so callers needn't catch it.
 */
import { errorSentence } from "../../../kit/error-sentence.js";
import { server } from "../../../kit/rpc.js";
import { showToast } from "../../../kit/toast-store.js";
import type { EditorAccess } from "../../editor/editor-access.js";
import { keepSession } from "../../session/session-cache.js";

/** Bookmarks the line with the caret, or removes its bookmark. */
export async function toggleBookmarkAtCursor(sessionId: string, editor: EditorAccess): Promise<void> {
  const view = editor.view();
  const path = editor.activeFile();
  if (!view || path === null) {
    showToast("Open a file first", "info");
    return;
  }
  const { number: line, text } = view.state.doc.lineAt(view.state.selection.main.head);
  try {
    keepSession(
      await server.focus.toggleBookmark.mutate({ sessionId, path, line, text: text.slice(0, 10_000) }),
    );
  } catch (error) {
    showToast(errorSentence(error), "error");
  }
}
