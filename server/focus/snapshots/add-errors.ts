import type { ProcessResult } from "../../lib/process/run-process.js";

/** Git's lines about a file that can't be read or is gone, and about a repository without a commit. */
const EXPECTED = [
  /^error: (?:open|readlink)\(".*"\): (?:Permission denied|Operation not permitted|No such file or directory)$/,
  /^error: unable to index file '.*'$/,
  /^error: '.*' does not have a commit checked out$/,
];

/** Longer messages may have lost their end, and with it what went wrong. */
const MAX_JUDGED_CHARACTERS = 16_000;

/** Whether `git add --ignore-errors` took in all that can be taken in. Anything else, a full disk above all, is a failure. */
export function isAllTakenIn({ code, stderr }: ProcessResult): boolean {
  if (code === 0) return true;
  return code === 1 && stderr.length < MAX_JUDGED_CHARACTERS && unexpectedErrors(stderr).length === 0;
}

/** The lines that tell what went wrong, without those about files that are left out anyway. */
export function unexpectedErrors(stderr: string): string[] {
  const lines = stderr.split("\n").filter((line) => /^(?:error|fatal): /.test(line));
  return lines.filter((line) => !EXPECTED.some((pattern) => pattern.test(line)));
}
