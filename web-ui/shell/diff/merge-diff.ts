import { Change, type DiffConfig, diff } from "@codemirror/merge";
import { lineChanges, startsOf } from "./line-changes.js";

/** The limits for comparing two changed blocks by their characters. */
export const LETTERS = { scanLimit: 500, timeout: 200 };

/**
 * Compares whole texts by their lines, so that the colours agree with hunks, counts and marks. Within a changed block,
 * marks the characters that differ.
 */
export const focusDiffConfig: DiffConfig = { override: diffByLines };

function diffByLines(a: string, b: string): readonly Change[] {
  const linesA = a.split("\n");
  const linesB = b.split("\n");
  const startsA = startsOf(linesA);
  const startsB = startsOf(linesB);
  return lineChanges(linesA, linesB).flatMap(({ fromA, toA, fromB, toB }) => {
    const start = { a: startsA[fromA] ?? a.length, b: startsB[fromB] ?? b.length };
    const end = { a: startsA[toA] ?? a.length, b: startsB[toB] ?? b.length };
    return diff(a.slice(start.a, end.a), b.slice(start.b, end.b), LETTERS).map(
      (change) =>
        new Change(
          start.a + change.fromA,
          start.a + change.toA,
          start.b + change.fromB,
          start.b + change.toB,
        ),
    );
  });
}
