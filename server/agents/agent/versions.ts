import { compareNumbers } from "../../../common/compare-numbers.js";

const VERSION = /\d+\.\d+\.\d+(?:-[0-9A-Za-z.]+)?/;

/** The first version anywhere in a text, as in "v2.0.14" or "2.0.14 (Claude Code)". */
export function findVersion(text: string): string | null {
  return VERSION.exec(text)?.[0] ?? null;
}

/** A text that is a version and nothing else. */
export function exactVersion(text: string): string | null {
  const trimmed = text.trim();
  return findVersion(trimmed) === trimmed ? trimmed : null;
}

/** Below 0 when the first is the older one. A pre-release comes before its release. */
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
