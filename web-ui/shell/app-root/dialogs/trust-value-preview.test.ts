import { expect, it } from "vitest";
import { trustValuePreview } from "./trust-value-preview.js";

const long = "x".repeat(81);

it.each([
  ["one line", "npm test", { preview: "npm test", extra: 0, showAll: false }],
  ["a script", "#!/bin/sh\r\n\r\n  # why\r\nmake\nmake more", { preview: "make", extra: 3, showAll: true }],
  ["nothing but comments", "# one\n# two", { preview: "# one", extra: 1, showAll: true }],
  ["a long line", long, { preview: `${long.slice(1)}…`, extra: 0, showAll: true }],
  ["blanks", " \n ", { preview: " \n ", extra: 0, showAll: false }],
])("previews %s", (_, value, expected) => expect(trustValuePreview(value)).toEqual(expected));
