import { parse } from "node:path";

/** Stands in the place of the time while a synced file is written. */
export const HALF_WRITTEN = "part";

/** Where the memory sync lays the losing text of a file, beside it: "notes.conflict.2026-01-31T09-30-00-000Z.md". */
export function conflictName(path: string, stamp = new Date().toISOString().replace(/[:.]/g, "-")): string {
  const { dir, name, ext } = parse(path);
  return `${dir && `${dir}/`}${name}.conflict.${stamp}${ext}`;
}

/** Only with its stamp: "merge.conflict.test.ts" is somebody's own file. */
export function isConflictName(path: string): boolean {
  return /\.conflict\.(?:part|\d{4}-\d\d-\d\d(?:T[\d-]+Z)?)(?:\.[^./\\]*)?$/.test(path);
}

/** The names with a time for git. */
export const CONFLICT_GLOB = "**/*.conflict.[0-9][0-9][0-9][0-9]-[0-9][0-9]-[0-9][0-9]*";
