import type { ProcessResult } from "../../lib/process/run-process.js";

/**
 * Git's errors about files that a snapshot leaves out: they can't be read, no longer exist, or are repositories without
 * a commit.
 */
const EXPECTED = [
  /^error: (?:open|readlink)\(".*"\): (?:Permission denied|Operation not permitted|No such file or directory)$/,
  /^error: unable to index file '.*'$/,
  /^error: '.*' does not have a commit checked out$/,
];

/** Longer error output may have been cut off, and could hide the actual error. */
const MAX_JUDGED_CHARACTERS = 16_000;

/**
 * Whether `git add --ignore-errors` added everything except files that can't be recorded, for example because they
 * can't be read. Any other error, such as a full disk, is a failure.
 */
export function hasAddedAll({ code, stderr }: ProcessResult): boolean {
  if (code === 0) return true;
  return code === 1 && stderr.length < MAX_JUDGED_CHARACTERS && unexpectedErrors(stderr).length === 0;
}

/** Returns git's errors, without those about files that are left out anyway. */
export function unexpectedErrors(stderr: string): string[] {
  const lines = stderr.split("\n").filter((line) => /^(?:error|fatal): /.test(line));
  return lines.filter((line) => !EXPECTED.some((pattern) => pattern.test(line)));
}
