import { parse } from "node:path";

/** Replaces the timestamp in a conflict copy's name while the memory sync is still writing the copy. */
export const HALF_WRITTEN = "part";

/**
 * Returns the name under which the memory sync saves the losing version of a file, next to that file:
 * "notes.conflict.2026-01-31T09-30-00-000Z.md".
 */
export function conflictName(path: string, stamp = new Date().toISOString().replace(/[:.]/g, "-")): string {
  const { dir, name, ext } = parse(path);
  return `${dir && `${dir}/`}${name}.conflict.${stamp}${ext}`;
}

/**
 * Checks whether a path is a conflict copy. It needs a timestamp, because "merge.conflict.test.ts" is an ordinary file.
 */
export function isConflictName(path: string): boolean {
  return /\.conflict\.(?:part|\d{4}-\d\d-\d\d(?:T[\d-]+Z)?)(?:\.[^./\\]*)?$/.test(path);
}

/** A pattern for git that matches conflict copies with a timestamp. */
export const CONFLICT_GLOB = "**/*.conflict.[0-9][0-9][0-9][0-9]-[0-9][0-9]-[0-9][0-9]*";
