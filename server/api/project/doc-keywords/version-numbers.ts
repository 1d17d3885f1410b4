import { compareNumbers } from "../../../../common/compare-numbers.js";

/**
 * The highest version that a declared range names. A lower bound says nothing of what is installed, and an address
 * may hold any number.
 */
export function highestVersionInSpec(spec: unknown): string | null {
  if (typeof spec !== "string" || /[:/]/.test(spec)) return null;
  let highest: string | null = null;
  for (const alternative of spec.split("|")) {
    if (alternative.trim().startsWith(">")) continue;
    const version = /\d+(?:\.\d+)*/.exec(alternative)?.[0];
    if (version === undefined) continue;
    if (highest === null || compareVersionNumbers(version, highest) > 0) highest = version;
  }
  return highest;
}

/** Null counts as 0, and so does what is no number. */
export function compareVersionNumbers(a: string | null, b: string | null): number {
  const numbersOf = (version: string | null) => (version ?? "").split(".").map(Number);
  return compareNumbers(numbersOf(a), numbersOf(b));
}

/** Whether two versions say the same as far as the shorter one goes. */
export function versionsAgree(a: string, b: string): boolean {
  const [left, right] = [a.split("."), b.split(".")];
  const length = Math.min(left.length, right.length);
  return left.slice(0, length).join(".") === right.slice(0, length).join(".");
}

/** As much of a version as changes the documentation: before 1.0 every minor version may. */
export function keywordVersionPrefix(version: string): string {
  const [major = "", minor] = version.split(".");
  return major === "0" && minor !== undefined ? `0.${minor}` : major;
}
