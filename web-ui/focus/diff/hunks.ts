import { type LineChange, lineChanges, withoutEmptyLastLine } from "../../shell/diff/line-changes.js";

export interface Hunks {
  /** All changes, in the order of the text. */
  changes: readonly LineChange[];
  /** The lines of the old text (`a`) and of the new one (`b`). */
  a: readonly string[];
  b: readonly string[];
}

export function hunksOf(original: string, modified: string): Hunks {
  const a = original.split("\n");
  const b = modified.split("\n");
  return { a, b, changes: lineChanges(a, b) };
}

/** "apply" returns the old text with only this change. "revert" returns the new text without it. */
export function hunkText({ a, b }: Hunks, change: LineChange, way: "apply" | "revert"): string {
  const { fromA, toA, fromB, toB } = change;
  const lines =
    way === "apply"
      ? [...a.slice(0, fromA), ...b.slice(fromB, toB), ...a.slice(toA)]
      : [...b.slice(0, fromB), ...a.slice(fromA, toA), ...b.slice(toB)];
  return lines.join("\n");
}

export function diffLineCounts({ a, b, changes }: Hunks): { added: number; removed: number } {
  let added = 0;
  let removed = 0;
  for (const { fromA, toA, fromB, toB } of withoutEmptyLastLine(changes, a, b)) {
    removed += toA - fromA;
    added += toB - fromB;
  }
  return { added, removed };
}
