import { parse } from "node:path";

/** Marks a conflict copy that the memory sync is still writing. Its name contains this instead of the timestamp. */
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
 * Checks whether a path is a conflict copy. Its name must contain a timestamp or `HALF_WRITTEN`, because
 * "merge.conflict.test.ts" is an ordinary file.
 */
export function isConflictName(path: string): boolean {
  return /\.conflict\.(?:part|\d{4}-\d\d-\d\d(?:T[\d-]+Z)?)(?:\.[^./\\]*)?$/.test(path);
}

/** A pattern for git that matches conflict copies with a timestamp. */
export const CONFLICT_GLOB = "**/*.conflict.[0-9][0-9][0-9][0-9]-[0-9][0-9]-[0-9][0-9]*";
