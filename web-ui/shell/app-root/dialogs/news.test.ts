import { expect, it } from "vitest";
import type { Release } from "../../../../common/release-notes.js";
import { unseenReleases } from "./news.js";

const release = (version: string, titles: string[] = ["Something"]): Release => ({
  version,
  date: "2026-03-02",
  entries: titles.map((title) => ({ id: title, type: "new", title, summary: "" })),
});
const releases = [release("1.3.0"), release("1.2.0", []), release("1.1.0"), release("1.0.0")];

it.each([
  ["the first start", null, []],
  ["a start without an update", "1.2.0", []],
  ["an update over three releases", "1.0.0", ["1.1.0"]],
  ["a step back", "1.3.0", []],
])("finds the unseen releases after %s", (_, lastSeen, versions) => {
  expect(unseenReleases(releases, lastSeen, "1.2.0").map(({ version }) => version)).toEqual(versions);
});
