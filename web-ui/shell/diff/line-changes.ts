import { diff } from "@codemirror/merge";
import { type ChangeSpec, Text } from "@codemirror/state";

/**
 * Lines that differ, as half-open ranges. Hunks, counts, marks in the editor and an agent's changes to an open file all
 * use this diff, so that they agree with each other.
 */
export interface LineChange {
  fromA: number;
  toA: number;
  fromB: number;
  toB: number;
}

/** After this time the diff becomes coarser, but stays correct. */
const TIMEOUT_MS = 200;
const FIRST_KEY = 256;
const FIRST_SURROGATE = 0xd800;
const SURROGATES = 2_048;
const LAST_KEY = 0xfffe;

export function lineChanges(a: readonly string[], b: readonly string[]): LineChange[] {
  const keys = lineKeys(a, b);
  const changes = keys ? diff(keys.a, keys.b, { timeout: TIMEOUT_MS }) : prefixSuffixDiff(a, b);
  return changes
    .map(({ fromA, toA, fromB, toB }) => ({ fromA, toA, fromB, toB }))
    .filter(({ fromA, toA, fromB, toB }) => fromA < toA || fromB < toB);
}

/** Returns the changes without the empty text after the last line break, which isn't a line. */
export function withoutEmptyLastLine(
  changes: readonly LineChange[],
  a: readonly string[],
  b: readonly string[],
): LineChange[] {
  const countOf = (lines: readonly string[]) => (lines.at(-1) === "" ? lines.length - 1 : lines.length);
  const [countA, countB] = [countOf(a), countOf(b)];
  return changes.map(({ fromA, toA, fromB, toB }) => ({
    fromA,
    toA: Math.max(fromA, Math.min(toA, countA)),
    fromB,
    toB: Math.max(fromB, Math.min(toB, countB)),
  }));
}

/**
 * Encodes each line as one character, so that a diff of characters compares lines. Null if there are more different
 * lines than characters.
 */
export function lineKeys(a: readonly string[], b: readonly string[]): { a: string; b: string } | null {
  const keys = new Map<string, string>();
  const encode = (lines: readonly string[]): string | null => {
    let text = "";
    for (const line of lines) {
      let key = keys.get(line);
      if (key === undefined) {
        const offset = FIRST_KEY + keys.size;
        const code = offset < FIRST_SURROGATE ? offset : offset + SURROGATES;
        if (code > LAST_KEY) return null;
        key = String.fromCharCode(code);
        keys.set(line, key);
      }
      text += key;
    }
    return text;
  };
  const first = encode(a);
  const second = first === null ? null : encode(b);
  return first === null || second === null ? null : { a: first, b: second };
}

/** Returns a single change for everything between the common start and the common end. */
export function prefixSuffixDiff(a: readonly string[], b: readonly string[]): LineChange[] {
  const shorter = Math.min(a.length, b.length);
  let start = 0;
  while (start < shorter && a[start] === b[start]) start += 1;
  let end = 0;
  while (end < shorter - start && a[a.length - 1 - end] === b[b.length - 1 - end]) end += 1;
  const change = { fromA: start, toA: a.length - end, fromB: start, toB: b.length - end };
  return change.fromA === change.toA && change.fromB === change.toB ? [] : [change];
}

/** What a change did, by the lines of the new text. Their numbers start at 1. */
export interface LineSummary {
  /** The first and the last line of each range of new lines. */
  added: [first: number, last: number][];
  /**
   * The deleted lines, with one entry per change. They belong in front of the line with the number `afterLine`, counted
   * in the new text.
   */
  removed: { afterLine: number; text: string }[];
  /** The first line that a change concerns. Null if nothing changed. */
  firstLine: number | null;
}

export function diffLines(before: string, after: string): LineSummary {
  const a = before.split("\n");
  const b = after.split("\n");
  const added: LineSummary["added"] = [];
  const removed: LineSummary["removed"] = [];
  for (const { fromA, toA, fromB, toB } of lineChanges(a, b)) {
    // Don't count the empty text after the last line break, because it isn't a line.
    const last = toB === b.length && b.at(-1) === "" ? toB - 1 : toB;
    if (last > fromB) added.push([fromB + 1, last]);
    const lines = a.slice(fromA, toA);
    if (toA === a.length && lines.at(-1) === "") lines.pop();
    if (lines.length > 0) removed.push({ afterLine: fromB + 1, text: `${lines.join("\n")}\n` });
  }
  const starts = [...added.map(([first]) => first), ...removed.map(({ afterLine }) => afterLine)];
  return { added, removed, firstLine: starts.length > 0 ? Math.min(...starts) : null };
}

/**
 * Returns the smallest edits that turn one text into the other, so that carets, marks and the undo history keep their
 * positions. They insert `Text` objects, because the editor would split a string at carriage returns.
 */
export function editsBetween(a: string, b: string): ChangeSpec[] {
  const linesA = a.split("\n");
  const linesB = b.split("\n");
  const startsA = startsOf(linesA);
  return lineChanges(linesA, linesB).flatMap(({ fromA, toA, fromB, toB }) => {
    const old = linesA.slice(fromA, toA);
    const next = linesB.slice(fromB, toB);
    if (old.length === next.length) {
      return old.flatMap((line, index) => narrowed(startsA[fromA + index] ?? 0, line, next[index] ?? ""));
    }
    const start = startsA[fromA] ?? a.length;
    if (toA < linesA.length) return narrowed(start, withBreaks(old), withBreaks(next));
    // The last line has no line break behind it, so the edit includes the one in front of it.
    if (fromA === 0) return narrowed(0, a, b);
    return narrowed(startsA[fromA] === undefined ? a.length : start - 1, before(old), before(next));
  });
}

const withBreaks = (lines: readonly string[]) => lines.map((line) => `${line}\n`).join("");
const before = (lines: readonly string[]) => lines.map((line) => `\n${line}`).join("");

/** Returns the position in the whole text at which each line starts. */
export function startsOf(lines: readonly string[]): number[] {
  let start = 0;
  return lines.map((line) => {
    const own = start;
    start += line.length + 1;
    return own;
  });
}

/** Returns the edit without the common start and end. Empty if the texts are equal. */
function narrowed(start: number, old: string, next: string): ChangeSpec[] {
  if (old === next) return [];
  const shorter = Math.min(old.length, next.length);
  let head = 0;
  while (head < shorter && old[head] === next[head]) head += 1;
  let tail = 0;
  while (tail < shorter - head && old[old.length - 1 - tail] === next[next.length - 1 - tail]) tail += 1;
  const insert = Text.of(next.slice(head, next.length - tail).split("\n"));
  return [{ from: start + head, to: start + old.length - tail, insert }];
}
