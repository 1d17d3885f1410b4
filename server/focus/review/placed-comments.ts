import type { FocusReviewComment } from "../../../common/records/focus-session.js";
import { FILES_AT_ONCE, mapInParallel } from "../../store/trust/map-in-parallel.js";
import { readWorkspaceFile } from "../files/read-file.js";
import { linesOf, reanchor } from "./anchors.js";

/** A comment with the current position of its lines. */
export interface PlacedComment extends FocusReviewComment {
  /** Whether the commented text no longer exists. The comment then keeps its old line numbers. */
  outdated: boolean;
}

export async function placeComments(
  folder: string,
  comments: readonly FocusReviewComment[],
): Promise<PlacedComment[]> {
  const paths = [...new Set(comments.map(({ path }) => path))];
  const texts = await mapInParallel(paths, FILES_AT_ONCE, (path) => currentText(folder, path));
  const lines = new Map(paths.map((path, at) => [path, linesOrNull(texts[at])]));
  return comments.map((comment) => {
    const known = lines.get(comment.path);
    const range = known ? reanchor(known, comment) : null;
    return { ...comment, ...range, outdated: range === null };
  });
}

/** Returns the file's text. Null if the file can't be read or isn't text. */
export async function currentText(folder: string, path: string): Promise<string | null> {
  const read = await readWorkspaceFile(folder, path).catch(() => null);
  return read?.kind === "text" ? read.content : null;
}

function linesOrNull(text: string | null | undefined): string[] | null {
  return text === null || text === undefined ? null : linesOf(text);
}
