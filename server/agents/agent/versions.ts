import { compareNumbers } from "../../../common/compare-numbers.js";

const VERSION = /\d+\.\d+\.\d+(?:-[0-9A-Za-z.]+)?/;

/** Returns the first version in a text such as "v2.0.14" or "2.0.14 (Claude Code)". Null if there is none. */
export function findVersion(text: string): string | null {
  return VERSION.exec(text)?.[0] ?? null;
}

/** Returns the text if it's a version and nothing else. Null otherwise. */
export function exactVersion(text: string): string | null {
  const trimmed = text.trim();
  return findVersion(trimmed) === trimmed ? trimmed : null;
}

/** Returns a negative number if `a` is older. A pre-release is older than its release. */
export function compareVersions(a: string, b: string): number {
  const [first, second] = [splitVersion(a), splitVersion(b)];
  const difference = compareNumbers(first.core, second.core);
  if (difference !== 0) return difference;
  if (!first.preRelease || !second.preRelease) {
    return Number(Boolean(second.preRelease)) - Number(Boolean(first.preRelease));
  }
  return first.preRelease.localeCompare(second.preRelease);
}

function splitVersion(version: string): { core: number[]; preRelease: string } {
  const dash = version.indexOf("-");
  const core = dash === -1 ? version : version.slice(0, dash);
  return {
    core: core.split(".").map(Number),
    preRelease: dash === -1 ? "" : version.slice(dash + 1),
  };
}
