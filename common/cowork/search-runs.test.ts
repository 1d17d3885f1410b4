/*
 * Checks that results stored in items can still be read when parts are missing or have the wrong
 * type. Each table row calls its reader while the table is built, so the test body only compares
 * the outcome.
 */
import { expect, it } from "vitest";
import { readDestinationCheck, readMapBuild, readPageClassification } from "./search-runs.js";

// List entries that aren't objects, such as null and "e", are dropped, and the unreadable count
// "many" becomes 0.
it.each([
  [
    "a check",
    readDestinationCheck({
      summary: "1 broken",
      broken: [null, { broken_destination: "/a", status: "404" }],
    }),
    {
      ...{ summary: "1 broken", truncated: 0 },
      broken: [{ address: "/a", status: "404", sources: "", exampleSources: "" }],
    },
  ],
  [
    "new redirects",
    readMapBuild({
      imported: 2,
      toReview: "many",
      reviewRows: [{ source: "/b", candidate_destination: "/c" }],
    }),
    {
      ...{ summary: "", note: "", imported: 2, toReview: 0, importCsv: "", filename: "" },
      reviewRows: [{ source: "/b", candidate: "/c", reason: "" }],
    },
  ],
  [
    "sorted pages",
    readPageClassification({ rows: [{ url: "/d" }, "e"], tracks: { A: 1 } }),
    { summary: "", rows: [{ url: "/d" }], tracks: [["A", 1]], unmeasured: 0 },
  ],
  ["nothing", readPageClassification("lost"), { summary: "", rows: [], tracks: [], unmeasured: 0 }],
])("reads what it can from %s", (_, read, expected) => {
  expect(read).toEqual(expected);
});
