/*
 * Checks how CSV text is read and written, including uneven rows and unclosed quotes.
 */
import { expect, it } from "vitest";
import { csvText, detectDelimiter, parseCsv, readCells } from "./csv.js";

it.each([
  [
    "a,b\r\n1,2\r3,4\n",
    [
      ["a", "b"],
      ["1", "2"],
      ["3", "4"],
    ],
  ],
  ['a,"b, ""c""\nd"e,f', [["a", 'b, "c"\nde', "f"]]],
  ['"""a""",""', [['"a"', ""]]],
  ['a"', [["a"]]],
  ["", []],
])("reads the cells of %j", (text, cells) => {
  expect(readCells(text)).toEqual(cells);
});

it("ignores the byte-order mark and blank rows", () => {
  // The later Size column wins, the fourth cell is dropped for want of a header, and the short row
  // gets an empty Size.
  const text = '\uFEFF\n , \n Name ,Size,Size\n"a, b",1,2,3\nc\n';
  const rows = [
    { Name: "a, b", Size: "2" },
    { Name: "c", Size: "" },
  ];
  expect(parseCsv(text)).toEqual({ headers: ["Name", "Size", "Size"], rows });
  expect(parseCsv("\uFEFF \n")).toEqual({ headers: [], rows: [] });
});

it("finds the delimiter that gives the first line the most cells", () => {
  // Tab and comma both split the first text into two cells, and the comma wins ties.
  expect(["a\tb,c", "a\tb\tc,d", "a;b;c,d", "a"].map(detectDelimiter)).toEqual([",", "\t", ";", ","]);
});

it("writes text that it can read again", () => {
  // A lone \r ends a row unless it is quoted.
  const rows = [
    ["a,b", 'say "c"'],
    ["line\rbreak", ""],
  ];
  expect(readCells(csvText(rows))).toEqual(rows);
});
