import { describe, expect, it } from "vitest";
import {
  compareReleaseVersions,
  groupReleasesByWeek,
  type Release,
  type ReleaseEntryType,
  releasesSince,
} from "./release-notes.js";

const release = (version: string, date: string, ...types: ReleaseEntryType[]): Release => ({
  version,
  date,
  entries: types.map((type, index) => ({
    id: String(index),
    type,
    title: `${type} thing`,
    summary: `In ${version}`,
  })),
});

it.each([
  ["2.10.0", "2.9.1", 1],
  ["2.9", "2.9.0", 0],
  ["2.9.0", "2.9.0.1", -1],
  ["x.3", "0.3", 0],
])("compares %s with %s", (a, b, order) => expect(Math.sign(compareReleaseVersions(a, b))).toBe(order));

it.each([
  ["what came since, newest first", "2.182.0", "2.184.0", ["2.184.0", "2.183.0"]],
  ["nothing after a downgrade", "2.190.0", "2.184.0", []],
  ["nothing at the first start", null, "2.184.0", []],
])("lists %s", (_, lastSeen, current, versions) => {
  const all = ["2.182.0", "2.184.0", "2.183.0", "2.185.0"].map((version) => release(version, "2026-03-02"));
  expect(releasesSince(all, lastSeen, current).map(({ version }) => version)).toEqual(versions);
});

describe("groupReleasesByWeek", () => {
  // 2026-03-01 is a Sunday, so it belongs to the week before.
  const releases = [
    release("1.9.0", "2026-03-01", "fixed", "security"),
    release("1.10.0", "2026-03-02", "new", "fixed"),
    release("1.11.0", "2026-03-08", "improved"),
  ];
  const weeks = (type: ReleaseEntryType | "all", query = "") =>
    groupReleasesByWeek(releases, { type, query }).map(({ label, versions, cards, rows }) => [
      label,
      versions,
      cards.map(({ entry }) => entry.type),
      rows.map(({ entry }) => entry.type),
    ]);

  it("starts weeks on Monday", () => {
    expect(weeks("all")).toEqual([
      ["Week of March 2", "1.10.0 – 1.11.0", ["improved", "new"], ["fixed"]],
      ["Week of February 23", "1.9.0", [], ["fixed", "security"]],
    ]);
  });

  it("leaves out weeks without matching entries", () => {
    expect(weeks("improved")).toEqual([["Week of March 2", "1.11.0", ["improved"], []]]);
    expect(weeks("all", " THING  1.9 ")).toEqual([
      ["Week of February 23", "1.9.0", [], ["fixed", "security"]],
    ]);
    expect(weeks("new", "1.9")).toEqual([]);
  });
});
