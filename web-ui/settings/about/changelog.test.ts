/*
 * Checks that the changelog file fits the version in package.json, and that the summary of a week
 * leaves out zero counts and uses the right plural.
 */
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it } from "vitest";
import { releaseEntryTypes } from "../../../common/release-notes.js";
import { summarizeWeek } from "./release-notes.js";

const read = (path: string) => JSON.parse(readFileSync(join(import.meta.dirname, "../../..", path), "utf8"));

it("has release notes for the version that is being built", () => {
  const { releases } = read("web-ui/public/changelog.json");
  const { version } = read("package.json");
  // The newest release must come first, so raising the version without adding its notes at the top
  // fails here.
  expect(releases[0]).toMatchObject({ version, date: expect.stringMatching(/^\d{4}-\d\d-\d\d$/) });
  const { entries } = releases[0];
  expect(entries.length).toBeGreaterThan(0);
  // A set drops repeats, so the sizes differ if two entries of the release share an id.
  expect(new Set(entries.map(({ id }: { id: string }) => id)).size).toBe(entries.length);
  for (const { type, title, summary } of entries) {
    expect(releaseEntryTypes).toContain(type);
    expect(title && summary).toBeTruthy();
  }
});

it.each([
  [1, { new: 0, improved: 0, fixed: 1, security: 0 }, "1 release · 1 fixed"],
  [2, { new: 3, improved: 0, fixed: 1, security: 2 }, "2 releases · 3 new · 1 fixed · 2 security"],
])("summarizes a week with %i releases", (count, counts, text) => {
  // The summary uses only the number of releases, and the counts are passed separately, so the
  // entries can stay empty.
  const releases = Array.from({ length: count }, () => ({
    version: "1.0.0",
    date: "2026-01-01",
    entries: [],
  }));
  expect(summarizeWeek({ releases, counts })).toBe(text);
});
