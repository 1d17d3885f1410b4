import { expect, it } from "vitest";
import { oneLine } from "./output.js";

it.each([
  ["several lines", "Fix it\r\nnow\n\n", "Fix it now "],
  ["terminal codes", "\u001b[2K\u009b31mred\u0007", " [2K 31mred "],
  ["other line ends", "a\u2028b\u2029c\u0085d", "a b c d"],
  ["any script", "日本語 — ✅", "日本語 — ✅"],
])("prints %s on one line", (_, text, expected) => {
  expect(oneLine(text)).toBe(expected);
});
