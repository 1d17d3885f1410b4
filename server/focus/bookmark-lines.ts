import type { FocusBookmark } from "../../common/records/focus-session.js";
import { FILES_AT_ONCE, mapInParallel } from "../store/trust/map-in-parallel.js";
import type { FocusContext } from "./context.js";
import { focusSession } from "./guards.js";
import { linesOf } from "./review/anchors.js";
import { currentText } from "./review/placed-comments.js";
import { bookmarkText } from "./store/clips.js";

/** Returns the current line number of each bookmark, by the bookmark's id. */
export async function bookmarkLines(
  ctx: FocusContext,
  { sessionId }: { sessionId: string },
): Promise<Record<string, number>> {
  const { workingProjectDir, bookmarks } = await focusSession(ctx, sessionId);
  const paths = [...new Set(bookmarks.map(({ path }) => path))];
  const texts = await mapInParallel(paths, FILES_AT_ONCE, (path) => currentText(workingProjectDir, path));
  const files = new Map(paths.map((path, at) => [path, linesOf(texts[at] ?? "").map(bookmarkText)]));
  return Object.fromEntries(
    bookmarks.map((bookmark) => [bookmark.id, lineOf(bookmark, files.get(bookmark.path) ?? [])]),
  );
}

/**
 * Returns the number of the line with the bookmark's text. Returns the old number if the text is missing or occurs
 * several times, such as "}".
 */
function lineOf({ line, text }: FocusBookmark, lines: readonly string[]): number {
  const first = text === "" ? -1 : lines.indexOf(text);
  return first === -1 || lines.includes(text, first + 1) ? line : first + 1;
}
