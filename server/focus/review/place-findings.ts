import { withoutEnd } from "../../../common/without-end.js";
import { readPatch } from "../git/patch-lines.js";
import type { NewReviewComment } from "../store/review-comments.js";
import { anchorText, hashOfLines, type LineRange, linesOf, reanchor } from "./anchors.js";
import type { Finding } from "./findings.js";

/** Returns a file's text; null if there is none. */
type ReadText = (path: string) => Promise<string | null>;

/** The lines of one file that the reviewer has seen. */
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

interface Texts {
  readEnd: ReadText;
  readCurrent: ReadText;
  shown: LinesShown;
}

/**
 * Turns findings into comments on the current files. Leaves out findings whose lines have changed since the turn ended.
 * Keeps those with a quote that can't be found, because the user has paid for the review.
 */
export async function anchorFindings(
  findings: readonly Finding[],
  changed: ReadonlySet<string>,
  texts: Texts,
): Promise<NewReviewComment[]> {
  const comments: NewReviewComment[] = [];
  for (const finding of findings) {
    const placed = await placeFinding(finding, changed, texts);
    const comment = placed === "unplaced" ? await commentAtFirstChange(finding, changed, texts) : placed;
    if (comment) comments.push(comment);
  }
  return comments;
}

/**
 * Returns null if the quoted lines have changed since the turn. Returns "unplaced" if the turn didn't change the file,
 * or if the quote wasn't in it when the turn ended.
 */
async function placeFinding(
  { path, quote, comment: body, suggestion }: Finding,
  changed: ReadonlySet<string>,
  { readEnd, readCurrent, shown }: Texts,
): Promise<NewReviewComment | null | "unplaced"> {
  const end = changed.has(path) ? await readEnd(path) : null;
  if (end === null) return "unplaced";
  const endLines = linesOf(end);
  const rangeOf = (text: string) => findQuote(endLines, text, shown.get(path));
  // Also try without the "+" of the diff, because some reviewers include that in the quote.
  const quoted = rangeOf(quote) ?? rangeOf(quote.replace(/^\+/gm, ""));
  if (!quoted) return "unplaced";
  const current = await readCurrent(path);
  const anchor = anchorText(endLines, quoted.startLine, quoted.endLine);
  const now = current === null ? null : reanchor(linesOf(current), { ...quoted, anchor });
  if (!now) return null;
  const linesHash = hashOfLines(endLines, quoted);
  return { path, ...now, anchor, linesHash, body, ...(suggestion !== undefined && { suggestion }) };
}

/**
 * Puts the comment at the first change of its file, or of another file in the turn, and adds the quote to the text.
 * Drops the suggestion, because it would replace the wrong line. Null if none of the changed files can be read.
 */
async function commentAtFirstChange(
  { path: named, quote, comment }: Finding,
  changed: ReadonlySet<string>,
  { readEnd, readCurrent, shown }: Texts,
): Promise<NewReviewComment | null> {
  for (const path of changed.has(named) ? [named, ...changed] : changed) {
    const [end, current] = await Promise.all([readEnd(path), readCurrent(path)]);
    if (end === null || current === null) continue;
    const [endLines, lines] = [linesOf(end), linesOf(current)];
    const [first = 1] = shown.get(path)?.added ?? [];
    const then = { startLine: first, endLine: first, anchor: anchorText(endLines, first, first) };
    const { startLine } = reanchor(lines, then) ?? { startLine: Math.min(first, lines.length) };
    const range = { startLine, endLine: startLine };
    const body = `${comment}\n\nThe review quotes ${named}:\n${withoutEnd(quote, "\r\n")}`;
    const anchor = anchorText(lines, startLine, startLine);
    return { path, ...range, anchor, linesHash: hashOfLines(lines, range), body };
  }
  return null;
}

/**
 * Finds the lines of a quote. A quote like "return null;" may occur several times, so this prefers lines that the turn
 * changed, then lines that the reviewer has seen.
 */
function findQuote(lines: readonly string[], quote: string, shown: ShownLines | undefined): LineRange | null {
  const wanted = linesOf(withoutEnd(quote, "\r\n")).map((line) => line.trim());
  if (wanted.every((line) => line === "")) return null;
  const ranges: LineRange[] = [];
  for (let index = 0; index + wanted.length <= lines.length; index++)
    if (wanted.every((line, at) => lines[index + at]?.trim() === line))
      ranges.push({ startLine: index + 1, endLine: index + wanted.length });
  const hasSome = (known: ReadonlySet<number> | undefined) => (range: LineRange) =>
    wanted.some((_, at) => known?.has(range.startLine + at));
  return ranges.find(hasSome(shown?.added)) ?? ranges.find(hasSome(shown?.all)) ?? ranges[0] ?? null;
}
