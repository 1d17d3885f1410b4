import { type LineChange, lineChanges } from "../../shell/diff/line-changes.js";

export interface Hunks {
  /** In the order of the text. */
  changes: readonly LineChange[];
  /** Lines of the old and of the new text. */
  a: readonly string[];
  b: readonly string[];
}

export function hunksOf(original: string, modified: string): Hunks {
  const a = original.split("\n");
  const b = modified.split("\n");
  return { a, b, changes: lineChanges(a, b) };
}

/** "apply": the old text with this change alone; "revert": the new one without it. */
export function hunkText({ a, b }: Hunks, change: LineChange, way: "apply" | "revert"): string {
  const { fromA, toA, fromB, toB } = change;
  const lines =
    way === "apply"
      ? [...a.slice(0, fromA), ...b.slice(fromB, toB), ...a.slice(toA)]
      : [...b.slice(0, fromB), ...a.slice(fromA, toA), ...b.slice(toB)];
  return lines.join("\n");
}

/** What follows the last line break is no line. */
export function diffLineCounts({ a, b, changes }: Hunks): { added: number; removed: number } {
  const countOf = (lines: readonly string[]) => (lines.at(-1) === "" ? lines.length - 1 : lines.length);
  const [countA, countB] = [countOf(a), countOf(b)];
  let added = 0;
  let removed = 0;
  for (const { fromA, toA, fromB, toB } of changes) {
    removed += Math.max(0, Math.min(toA, countA) - fromA);
    added += Math.max(0, Math.min(toB, countB) - fromB);
  }
  return { added, removed };
}
