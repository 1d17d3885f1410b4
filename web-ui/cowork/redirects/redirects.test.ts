/*
 * Checks functions behind the redirect tools, and some from page classification and job views. The
 * tests pass plain objects and compare what is returned, without a server or rendered components.
 * No test relies on the result of another, so their order doesn't matter.
 */
import { expect, it } from "vitest";
import { jobViewOf } from "../jobs/job-view.js";
import { fileReport } from "../search/classify-pages-form.js";
import { classificationCsv } from "../search/page-classification-result.js";
import { appendLines, countNumericOnly } from "./dead-urls.js";
import { heldDecision } from "./redirect-conflicts.js";
import { addFiles, exportInput, pageAddress, withLongestFirst } from "./redirect-map.js";

const file = (name: string, text: string) => ({ name, text });

// The replaced "a" moves to the end, because addFiles filters out the old one and appends the new
// one. Both texts then have 2 characters, so the tie goes to "22", which comes first.
it("replaces a file with the same name, and picks the longest one for the scripts", () => {
  const files = addFiles([file("a", "old"), file("b", "22")], [file("a", "33")]);
  expect(files).toEqual([file("b", "22"), file("a", "33")]);
  expect(withLongestFirst(files)).toEqual({ redirectsCsv: "22", files: [file("a", "33")] });
});

it.each([
  ["a destination of the map", { action: "redirect", destination: "/a" }, "/a"],
  [
    "one that was a whole address before",
    { action: "redirect", destination: "https://shop.example/a" },
    "/a",
  ],
  ["one that has left it", { action: "redirect", destination: "/old" }, null],
  ["one that was typed", { action: "redirect", destination: "/old", custom: true }, "/old"],
  ["none", { action: "gone", destination: "" }, ""],
] as const)("checks whether a decision still applies, for %s: %j, %s", (_, choice, expected) => {
  const decision = { findingId: "x", source: "/x", decidedAt: "", ...choice };
  const conflict = { candidates: [{ destination: "/a", recommended: false }] };
  // Turns a decision that no longer applies into null. An empty destination stays "", because ??
  // replaces only null and undefined, so "gone" can be told apart from a decision that was
  // dropped.
  expect(heldDecision(decision, conflict, "shop.example")?.destination ?? null).toBe(expected);
});

it("exports only files that can be imported again, and includes all others for comparison", () => {
  const files = [file("long", "xxxxxxxxx"), file("export", "id"), file("small", "i")];
  const analysis = {
    ...{ total: 0, unreadable: [], unreadableCount: 0, areLinesJudged: true, autoFixed: 0, conflicts: [] },
    byHand: { otherFiles: [], circles: [], skippedMultiSource: [], unsafeDeletions: [] },
    counts: {
      ...{ "soft-404": 0, loop: 0, chain: 0 },
      ...{ "conflicting-source": 0, "duplicate-source": 0, "non-permanent": 0 },
    },
    read: [
      { name: "long", format: "htaccess" as const, rules: 1 },
      { name: "export", format: "rankmath" as const, rules: 1 },
      { name: "small", format: "rankmath" as const, rules: 1 },
    ],
  };
  // "long" has the most text, but it was read as htaccess, so it can't be corrected. Of the two
  // Rank Math files, "id" is longer than "i". Both of the others are still sent along, in their
  // original order.
  expect(exportInput({ files, analysis })).toEqual({ redirectsCsv: "id", files: [files[0], files[2]] });
  // Only the htaccess entry is left in `read`, so there is nothing to correct, although all three
  // files are passed.
  expect(exportInput({ files, analysis: { ...analysis, read: analysis.read.slice(0, 1) } })).toBeNull();
});

// A site without a scheme gets https, and its trailing slash is dropped so that the path doesn't
// start with two. Without a site, a path has no address, but a full address is returned unchanged.
it.each([
  ["shop.example/", "/a", "https://shop.example/a"],
  ["", "/a", null],
  ["", "https://new.example/a", "https://new.example/a"],
])("finds the address of a page (site %j, %s)", (site, page, address) => {
  expect(pageAddress(site, page)).toBe(address);
});

it("counts addresses that are only a number, with or without the site in front", () => {
  const urls = ["/p/1234", "https://shop.example/p/1234/", "/p/lamp/1234", "/1234", "/p/lamp"];
  expect(countNumericOnly(urls)).toBe(2);
  // Blank lines at the end of the existing text are dropped, so that no gap appears before the
  // added lines.
  expect(appendLines("/a\n\n", ["/b", "/c"])).toBe("/a\n/b\n/c");
});

// Index 1 is the row after the header. The title gets an apostrophe in front, so that Excel
// doesn't treat it as a formula, and quotation marks because of its comma. Quotation marks inside
// a value are doubled.
it("writes titles that Excel doesn't change", () => {
  const rows = [{ url: "https://a.example", title: "=SUM(A1), größer", reason: 'say "x"' }];
  expect(classificationCsv(rows).split("\n")[1]).toBe(
    `https://a.example,,"say ""x""",,,,,"'=SUM(A1), größer"`,
  );
  // Even without rows, the file has its header. The byte order mark in front lets Excel recognise
  // UTF-8, which "größer" needs.
  expect(classificationCsv([]).startsWith("\uFEFFurl,track")).toBe(true);
});

it("reports where the addresses of a file came from", () => {
  const list = { urls: ["/a"], column: "URL", skipped: 2, duplicates: 1 };
  expect(fileReport("x.csv", list)).toBe(
    '1 URL from x.csv (column "URL"), 1 repeat dropped, 2 rows had no URL.',
  );
});

it("distinguishes a run that the server has lost from a server that doesn't respond", () => {
  const item = {
    ...{ id: "a", type: "seo", title: "", input: {}, status: "working", createdAt: "", updatedAt: "" },
  };
  // The code is what makes the difference: NOT_FOUND ends the run as lost, while an error without
  // a code leaves it running, since the server may answer again.
  const lost = Object.assign(new Error("The server restarted."), { data: { code: "NOT_FOUND" } });
  expect(jobViewOf(item, { data: undefined, error: null })).toEqual({
    isRunning: true,
    lost: null,
    problem: null,
  });
  expect(jobViewOf(item, { data: undefined, error: new Error("silence") }).isRunning).toBe(true);
  // Here the item itself says that it failed, so its own message becomes the problem and nothing
  // counts as lost.
  expect(jobViewOf({ ...item, status: "failed", error: "No." }, { data: undefined, error: null })).toEqual({
    ...{ isRunning: false, lost: null, problem: "No." },
  });
  expect(jobViewOf(item, { data: undefined, error: lost })).toMatchObject({
    isRunning: false,
    lost: lost.message,
  });
});
