/*
 * Checks the rules that filter, count and label the sites of the registry. The filter and count
 * tests share one list of four sites, so changing a site there shifts the expectations of both.
 * The source labels are tested with small objects of their own.
 */
import { describe, expect, it } from "vitest";
import { filterSites, type Site, sourceLabel, statusChoices, statusCountsText } from "./site-rules.js";

const sites: Site[] = [
  { id: "1", name: "Joe's Café", clientSlug: "joes", status: "deployed", repoPath: "clients/joes/Menu" },
  { id: "2", name: "Acme", status: "candidate", liveUrl: "https://ACME.example", repo: "acme/site" },
  { id: "3", name: "Old", status: "parked" },
  { id: "4", name: "Bare", status: "deployed", clientSlug: null, repoPath: null },
];

describe("filterSites", () => {
  // Each row holds a status, a search and the ids expected, joined in list order: "14" means sites
  // 1 and 4. The last row finds nothing, because "joes" matches only site 1, which isn't a
  // candidate.
  it.each([
    ["all", "", "1234"],
    ["deployed", "", "14"],
    ["all", "  MENU ", "1"],
    ["all", "acme.ex", "2"],
    ["all", "acme/", "2"],
    ["candidate", "joes", ""],
  ])("finds the right sites for the status %s and the search '%s'", (status, search, ids) => {
    expect(
      filterSites(sites, { status, search })
        .map(({ id }) => id)
        .join(""),
    ).toBe(ids);
  });
});

it("counts the sites of each status, even of an unknown one", () => {
  expect(statusCountsText(sites)).toBe("2 deployed, 1 candidate, 1 parked");
  expect(statusCountsText([])).toBe("nothing registered");
  // The parked site counts towards "All (4)" but has no choice of its own, so the other numbers
  // add up to only 3.
  expect(statusChoices(sites).map(({ label }) => label)).toEqual([
    "All (4)",
    "candidate (1)",
    "deployed (2)",
    "retired (0)",
  ]);
  // Undefined stands for a list that isn't loaded yet, so the labels carry no number instead of a
  // misleading 0.
  expect(statusChoices(undefined).map(({ label }) => label)).toEqual([
    "All",
    "candidate",
    "deployed",
    "retired",
  ]);
});

// The platform wins over a repository, an empty repository counts as none, and the path "." is
// left out.
it.each([
  [{ platform: "wordpress", repo: "acme/site" }, "WordPress install"],
  [{ repo: "", repoPath: null }, "not recorded"],
  [{ repo: "acme/site" }, "acme/site"],
  [{ repo: "acme/site", repoPath: "." }, "acme/site"],
  [{ repo: "acme/site", repoPath: "web" }, "acme/site · web"],
  [{ repoPath: "clients/joes/site" }, "DNA monorepo · clients/joes/site"],
])("names the source of %j", (site, label) => {
  expect(sourceLabel(site)).toBe(label);
});
