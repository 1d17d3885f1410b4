import { createHash } from "node:crypto";
import type { FocusReviewComment } from "../../../common/records/focus-session.js";

/** Lines of a file, counted from 1. `endLine` is included. */
export interface LineRange {
  startLine: number;
  endLine: number;
}

export type Anchored = LineRange & Pick<FocusReviewComment, "anchor" | "linesHash">;

const ANCHOR_MAX_CHARS = 2_048;

/** Splits a text into lines as an editor does. */
export function linesOf(text: string): string[] {
  return text.split(/\r\n?|\n/);
}

/** Returns the text that is stored to find the lines again later. Long texts are cut off. */
export function anchorText(lines: readonly string[], startLine: number, endLine: number): string {
  const [first = "", ...others] = lines.slice(startLine - 1, endLine);
  if (first.length >= ANCHOR_MAX_CHARS) return first.slice(0, ANCHOR_MAX_CHARS);
  let anchor = first;
  for (const line of others) {
    if (anchor.length + 1 + line.length > ANCHOR_MAX_CHARS) break;
    anchor += `\n${line}`;
  }
  return anchor;
}

/** Returns a hash of the whole lines, because the anchor may contain only their beginning. */
export function hashOfLines(lines: readonly string[], { startLine, endLine }: LineRange): string {
  const text = lines.slice(startLine - 1, endLine).join("\n");
  return createHash("sha1").update(text).digest("hex");
}

export function anchorMatchesAt(
  lines: readonly string[],
  anchorLines: readonly string[],
  index: number,
): boolean {
  if (index < 0 || index + anchorLines.length > lines.length) return false;
  const [first = ""] = anchorLines;
  if (isCut(anchorLines)) return lines[index]?.startsWith(first) === true;
  return anchorLines.every((line, at) => lines[index + at] === line);
}

function isCut(anchorLines: readonly string[]): boolean {
  return anchorLines.length === 1 && anchorLines[0]?.length === ANCHOR_MAX_CHARS;
}

/**
 * Returns the current lines of a comment. If its text occurs several times, returns the nearest lines with it. Null if
 * the text no longer exists.
 */
export function reanchor(lines: readonly string[], comment: Anchored): LineRange | null {
  const anchorLines = comment.anchor.split("\n");
  const wanted = comment.startLine - 1;
  let best: number | null = null;
  for (let index = 0; index + anchorLines.length <= lines.length; index++) {
    if (!anchorMatchesAt(lines, anchorLines, index)) continue;
    if (best === null || Math.abs(index - wanted) < Math.abs(best - wanted)) best = index;
  }
  if (best === null) return null;
  const span = comment.endLine - comment.startLine + 1;
  return { startLine: best + 1, endLine: Math.min(best + span, lines.length) };
}

/**
 * Replaces a comment's lines in a text with its suggestion. The comment must have the line numbers that `reanchor`
 * found. Null if one of the lines has changed since the comment was written. Also compares their hash, because the
 * anchor may contain only the beginning.
 */
export function applySuggestionText(text: string, comment: Anchored & { suggestion: string }): string | null {
  const lines = text.split("\n");
  const { startLine, endLine, anchor, linesHash, suggestion } = comment;
  const anchorLines = anchor.split("\n");
  if (!anchorMatchesAt(lines, anchorLines, startLine - 1)) return null;
  const isSame =
    linesHash === undefined
      ? anchorLines.length === endLine - startLine + 1 && !isCut(anchorLines)
      : hashOfLines(lines, comment) === linesHash;
  if (!isSame) return null;
  const instead = suggestion.replaceAll("\r\n", "\n").replace(/\n$/, "").split("\n");
  return [...lines.slice(0, startLine - 1), ...instead, ...lines.slice(endLine)].join("\n");
}
