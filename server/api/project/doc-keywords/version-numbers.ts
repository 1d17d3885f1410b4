import { compareNumbers } from "../../../../common/compare-numbers.js";

/**
 * Returns the highest version in a declared range. Ignores lower bounds, which say nothing about the installed version,
 * and URLs, which may contain any number.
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

/** Null and texts that aren't numbers count as 0. */
export function compareVersionNumbers(a: string | null, b: string | null): number {
  const numbersOf = (version: string | null) => (version ?? "").split(".").map(Number);
  return compareNumbers(numbersOf(a), numbersOf(b));
}

/** Checks whether two versions are the same up to the length of the shorter one. */
export function versionsAgree(a: string, b: string): boolean {
  const [left, right] = [a.split("."), b.split(".")];
  const length = Math.min(left.length, right.length);
  return left.slice(0, length).join(".") === right.slice(0, length).join(".");
}

/** Returns the part of a version that matters for the documentation. Before 1.0, each minor version may change it. */
export function keywordVersionPrefix(version: string): string {
  const [major = "", minor] = version.split(".");
  return major === "0" && minor !== undefined ? `0.${minor}` : major;
}
