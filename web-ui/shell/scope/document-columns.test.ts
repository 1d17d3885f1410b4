/*
 * Checks on one sample that narrowing keeps columns aligned and that the stretches can be found
 * again in the text by their `start`.
 */
import { expect, it } from "vitest";
import { narrowColumns, stretchesOf } from "./document-columns.js";

it("narrows a table but keeps each mark below its heading, and leaves other text as it is", () => {
  // The x stands at column 30, where "optional" starts. Both move to column 18.
  const text =
    "What is ordered:\nService        ordered        optional\nBlog\n                              x\nThe end.";
  const narrow = narrowColumns(text);
  expect(narrow).toBe("What is ordered:\nService  ordered  optional\nBlog\n                  x\nThe end.");
  const stretches = stretchesOf(narrow);
  // "Blog" has no two adjacent spaces, so it counts as plain text and splits the table in two.
  expect(stretches.map(({ isTable }) => isTable)).toEqual([false, true, false, true, false]);
  expect(
    stretches.map((stretch) => narrow.slice(stretch.start, stretch.start + stretch.text.length)),
  ).toEqual(stretches.map((stretch) => stretch.text));
});
