/*
 * Checks the line that a logged failure becomes, catching it at `console.error`.
 */
import { expect, it, vi } from "vitest";
import { logFailure } from "./log.js";

it("replaces characters that a terminal would obey, and keeps line breaks", () => {
  const written = vi.spyOn(console, "error").mockReturnValue();
  // The carriage return goes too, since only tab and newline are spared.
  logFailure("git", "merge failed", new Error("in \x1b]52;c;QQ==\x07a.txt\n\tand é\r\x9b2J"));
  expect(written).toHaveBeenCalledWith(
    "[git] merge failed: in \uFFFD]52;c;QQ==\uFFFDa.txt\n\tand é\uFFFD\uFFFD2J",
  );
  written.mockRestore();
});
