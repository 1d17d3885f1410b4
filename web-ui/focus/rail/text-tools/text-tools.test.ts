/*
 * Checks the transforms by their ids and the search that finds them. The first two tables send
 * text through runTransform, one comparing exact output and the other the error message of refused
 * input. The last group compares the list with the code that runs it, so an id that exists in the
 * list alone is noticed, and then checks the order of search results.
 */
import { describe, expect, it } from "vitest";
import { runTransform } from "./run-transform.js";
import { findTransforms, textTransforms } from "./transform-list.js";

// Each row is a transform id, its input and the exact output. Whitespace counts, since the
// comparison is strict: the formatted JSON rows expect two spaces per level and no newline at the
// end.
it.each([
  // Numbers that are too large for JavaScript, and keys that look like numbers, must stay as they are written.
  [
    "json-format",
    '{"b":12345678901234567890,"10":1.0,"a":"\\u00e9"}',
    '{\n  "b": 12345678901234567890,\n  "10": 1.0,\n  "a": "\\u00e9"\n}',
  ],
  ["json-minify", '{ "a" : [ 1.50 , {} , [] ] }', '{"a":[1.50,{},[]]}'],
  ["json-sort", '{"b":{"d":1,"c":2},"a":1e3}', '{\n  "a": 1e3,\n  "b": {\n    "c": 2,\n    "d": 1\n  }\n}'],
  [
    "csv-to-json",
    'a,__proto__\r\n"x,""y""",1',
    '[\n  {\n    "a": "x,\\"y\\"",\n    "__proto__": "1"\n  }\n]',
  ],
  ["csv-to-json", "a,b", "[]"],
  ["csv-to-json", "Artikel;Preis\nTee;3,50", '[\n  {\n    "Artikel": "Tee",\n    "Preis": "3,50"\n  }\n]'],
  ["csv-to-json", "\tMai\nTee\t3", '[\n  {\n    "": "Tee",\n    "Mai": "3"\n  }\n]'],
  ["json-to-csv", '[{"a":"x,y"},{"b":12345678901234567890,"a":null}]', 'a,b\n"x,y",\n,12345678901234567890'],
  ["query-to-json", "http://x/?a=1&a=2&b=", '{\n  "a": [\n    "1",\n    "2"\n  ],\n  "b": ""\n}'],
  ["json-to-query", '{"a":[1,2],"b":"x y"}', "a=1&a=2&b=x+y"],
  ["php-unserialize", 'a:2:{i:0;s:2:"é";i:1;b:1;}', '[\n  "é",\n  true\n]'],
  [
    "php-unserialize",
    'O:1:"C":3:{s:1:"b";N;i:3;d:1.10;s:2:"id";i:120330000123456789;}',
    '{\n  "__class": "C",\n  "b": null,\n  "3": 1.10,\n  "id": 120330000123456789\n}',
  ],
  [
    "jwt-decode",
    "Bearer eyJhIjoxfQ.eyJiIjoyfQ.x",
    '{\n  "header": {\n    "a": 1\n  },\n  "payload": {\n    "b": 2\n  }\n}',
  ],
  ["html-decode", "&lt;&#x41;&#66;&nope;&amp;lt;", "<AB&nope;&lt;"],
  ["add-slashes", `a'b"c\\`, `a\\'b\\"c\\\\`],
  ["base64-decode", "w6k", "é"],
  ["hex-decode", "0x48 69", "Hi"],
  ["dec-to-hex", "255\n \n-16", "ff\n \n-10"],
  ["hex-to-dec", "0XFF", "255"],
  ["sha1", "abc", "a9993e364706816aba3e25717850c26c9cd0d89d"],
  ["camel-case", "some_longName here", "someLongNameHere"],
  ["title-case", "don't stop élan", "Don't Stop Élan"],
  ["natural-sort-lines", "a10\na2", "a2\na10"],
  ["count", "", "Characters: 0\nWords: 0\nLines: 0"],
  ["count", "😀 a\n", "Characters: 4\nWords: 2\nLines: 2"],
  ["sum-numbers", "0.1 and 0.2", "0.3"],
  ["sum-numbers", "1.250,00 €\n89,90 €\n1.000 and 2.5", "2342.4"],
  ["sum-numbers", "$1,250.00 and $89.90", "1339.9"],
  ["sum-numbers", "CHF 1'250.50\nCHF 1’000’000.–", "1001250.5"],
  ["sum-numbers", "10,20,30", "60"],
  ["sum-numbers", "100,200,300", "600"],
  ["sum-numbers", "-2,5", "-2.5"],
  ["unix-to-date", "0\n1700000000000", "1970-01-01T00:00:00.000Z\n2023-11-14T22:13:20.000Z"],
])("runs %s on %j", async (id, text, expected) => {
  expect(await runTransform(id, text)).toBe(expected);
});

// The patterns with a byte number pin where the PHP reader stops. In the "é" row the text starts
// at byte 5 and the stated length is 1, so the reader expects the closing quote at byte 6 but
// finds the second byte of "é".
it.each([
  ["json-format", "{a}", /^Not valid JSON: /],
  ["json-to-csv", "[1]", /^Expected a JSON array of objects$/],
  ["jwt-decode", "abc", /^Not a JWT/],
  ["hex-to-dec", "0xg", /^Not a number: 0xg$/],
  ["php-unserialize", 's:1:"é";', /at byte 6$/],
  ["php-unserialize", "", /at byte 1$/],
  ["php-unserialize", "N;x", /at byte 2$/],
  ["nothing", "", /^No transform nothing$/],
])("%s refuses %j", (id, text, sentence) => expect(runTransform(id, text)).rejects.toThrow(sentence));

describe("the list of transforms", () => {
  it("has no entry without a transform", async () => {
    // Runs each listed id on "1" and records true only for the "No transform" error. A transform
    // that refuses "1" for another reason still counts as known.
    const unknown = await Promise.all(
      textTransforms.map(({ id }) =>
        runTransform(id, "1").then(
          () => false,
          (error) => /^No transform/.test(error.message),
        ),
      ),
    );
    // The count must be changed together with the list. It also keeps the check from passing on an
    // empty list.
    expect([textTransforms.length, unknown.some(Boolean)]).toEqual([47, false]);
  });

  it.each([
    ["b64", ["base64-encode", "base64-decode"]],
    ["json csv", ["csv-to-json", "json-to-csv"]],
    ["qqq", []],
  ])("can be searched for %j", (query, ids) => {
    // Only the first two ids are compared, because looser matches may follow. For "json csv", CSV
    // to JSON scores -1000 - 993 = -1993 and JSON to CSV scores -1000 - 992 = -1992, so the former
    // comes first.
    expect(
      findTransforms(query)
        .slice(0, 2)
        .map(({ id }) => id),
    ).toEqual(ids);
  });
});
