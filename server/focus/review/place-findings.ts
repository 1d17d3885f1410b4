import { withoutEnd } from "../../../common/without-end.js";
import { readPatch } from "../git/patch-lines.js";
import type { NewReviewComment } from "../store/review-comments.js";
import { anchorText, hashOfLines, type LineRange, linesOf, reanchor } from "./anchors.js";
import type { Finding } from "./findings.js";

/** Gives a file's text; null when there is none. */
type ReadText = (path: string) => Promise<string | null>;

/** The lines of one file that a reviewer was shown. */
interface ShownLines {
  added: Set<number>;
  all: Set<number>;
}

export type LinesShown = ReadonlyMap<string, ShownLines>;

export function linesShownIn(patch: string): LinesShown {
  const files = new Map<string, ShownLines>();
  readPatch(patch, ({ path, line, isAdded }) => {
    const file = files.get(path) ?? { added: new Set(), all: new Set() };
    files.set(path, file);
    file.all.add(line);
    if (isAdded) file.added.add(line);
  });
  return files;
}

/**
 * Turns findings into comments on the files as they are now. What was not changed, quotes nothing that stood there
 * when the turn ended, or is gone since, is left out.
 */
export async function anchorFindings(
  findings: readonly Finding[],
  changed: ReadonlySet<string>,
  { readEnd, readCurrent, shown }: { readEnd: ReadText; readCurrent: ReadText; shown: LinesShown },
): Promise<NewReviewComment[]> {
  const comments: NewReviewComment[] = [];
  for (const { path, quote, comment: body, suggestion } of findings) {
    if (!changed.has(path)) continue;
    const [end, current] = await Promise.all([readEnd(path), readCurrent(path)]);
    if (end === null || current === null) continue;
    const endLines = linesOf(end);
    const quoted = placeOfQuote(endLines, quote, shown.get(path));
    if (!quoted) continue;
    const anchor = anchorText(endLines, quoted.startLine, quoted.endLine);
    const place = reanchor(linesOf(current), { ...quoted, anchor });
    if (!place) continue;
    const linesHash = hashOfLines(endLines, quoted);
    comments.push({
      path,
      ...place,
      anchor,
      linesHash,
      body,
      ...(suggestion !== undefined && { suggestion }),
    });
  }
  return comments;
}

/** A quote such as "return null;" stands in many places. Meant is one that the turn changed, or that was shown. */
function placeOfQuote(
  lines: readonly string[],
  quote: string,
  shown: ShownLines | undefined,
): LineRange | null {
  const wanted = linesOf(withoutEnd(quote, "\r\n")).map((line) => line.trim());
  if (wanted.every((line) => line === "")) return null;
  const places: LineRange[] = [];
  for (let index = 0; index + wanted.length <= lines.length; index++)
    if (wanted.every((line, at) => lines[index + at]?.trim() === line))
      places.push({ startLine: index + 1, endLine: index + wanted.length });
  const hasSome = (known: ReadonlySet<number> | undefined) => (place: LineRange) =>
    wanted.some((_, at) => known?.has(place.startLine + at));
  return places.find(hasSome(shown?.added)) ?? places.find(hasSome(shown?.all)) ?? places[0] ?? null;
}
