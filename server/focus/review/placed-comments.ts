import type { FocusReviewComment } from "../../../common/records/focus-session.js";
import { FILES_AT_ONCE, mapSideBySide } from "../../store/trust/side-by-side.js";
import { readWorkspaceFile } from "../files/read-file.js";
import { linesOf, reanchor } from "./anchors.js";

/** A comment at the lines where its text stands now. */
export interface PlacedComment extends FocusReviewComment {
  /** Its text is gone, and the lines are those of before. */
  outdated: boolean;
}

export async function placeComments(
  folder: string,
  comments: readonly FocusReviewComment[],
): Promise<PlacedComment[]> {
  const paths = [...new Set(comments.map(({ path }) => path))];
  const texts = await mapSideBySide(paths, FILES_AT_ONCE, (path) => currentText(folder, path));
  const lines = new Map(paths.map((path, at) => [path, linesOrNull(texts[at])]));
  return comments.map((comment) => {
    const known = lines.get(comment.path);
    const place = known ? reanchor(known, comment) : null;
    return { ...comment, ...place, outdated: place === null };
  });
}

/** Null for a file that is gone, or is no text. */
export async function currentText(folder: string, path: string): Promise<string | null> {
  const read = await readWorkspaceFile(folder, path).catch(() => null);
  return read?.kind === "text" ? read.content : null;
}

function linesOrNull(text: string | null | undefined): string[] | null {
  return text === null || text === undefined ? null : linesOf(text);
}
