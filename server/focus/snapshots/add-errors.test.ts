/*
 * Checks how git's exit code and error output together decide whether an add counts as complete.
 */
import { expect, it } from "vitest";
import { hasAddedAll } from "./add-errors.js";

/**
 * The quote inside the file name checks that the patterns accept names containing quotes.
 */
const UNREADABLE = `error: open("a 'b"): Permission denied\nerror: unable to index file 'a 'b'\n`;

// Exit code 128 fails even with harmless messages. The last case has only harmless lines too, but
// 300 copies of 74 characters make 22,200, which is over the limit of 16,000.
it.each([
  ["no message", 0, "", true],
  ["a file that can't be read", 1, UNREADABLE, true],
  [
    "a file, a link and a repository without a commit",
    1,
    `warning: could not open directory 'x/': Permission denied
error: open("tmp-1"): No such file or directory
error: unable to index file 'tmp-1'
error: readlink("link"): No such file or directory
error: unable to index file 'link'
error: 'fresh/' does not have a commit checked out\n`,
    true,
  ],
  ["an end by git itself", 128, UNREADABLE, false],
  [
    "a full disk",
    1,
    `${UNREADABLE}error: unable to create temporary file: No space left on device
error: large: failed to insert into database
error: unable to index file 'large'\n`,
    false,
  ],
  ["a store that can't be written", 1, "error: unable to create temporary file: Permission denied\n", false],
  ["a message that lost its end", 1, UNREADABLE.repeat(300), false],
])("judges %s", (_, code, stderr, expected) => {
  expect(hasAddedAll({ code, stderr, stdout: "", timedOut: false, truncated: false })).toBe(expected);
});
