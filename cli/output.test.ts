/*
 * Checks that oneLine and fail remove what a terminal would obey, and that only fail keeps line
 * breaks.
 */
import { expect, it, vi } from "vitest";
import { fail, oneLine } from "./output.js";

// A whole run becomes one space, so "\r\n" doesn't leave two.
it.each([
  ["several lines", "Fix it\r\nnow\n\n", "Fix it now "],
  ["terminal codes", "\u001b[2K\u009b31mred\u0007", " [2K 31mred "],
  ["other line ends", "a\u2028b\u2029c\u0085d", "a b c d"],
  ["any script", "日本語 — ✅", "日本語 — ✅"],
])("prints %s on one line", (_, text, expected) => {
  expect(oneLine(text)).toBe(expected);
});

it("prints a failure on its own lines, without terminal codes", () => {
  const write = vi.spyOn(process.stderr, "write").mockReturnValue(true);
  const before = process.exitCode;
  fail(new Error('"\u001b[2JSite" is taken.\nChoose another name.'));
  expect(process.exitCode).toBe(1);
  // Otherwise the exit code set by fail would make the test run itself fail.
  process.exitCode = before;
  expect(write.mock.calls).toEqual([['" [2JSite" is taken.\nChoose another name.\n']]);
  write.mockRestore();
});
