/*
 * Checks the lists a user picks from: skills, which are grouped and searched, and proposed
 * keywords, which are ticked, applied and summarized. Both groups pass small handmade lists to
 * functions and compare what they return.
 */
import { describe, expect, it } from "vitest";
import { applyProposals, type KeywordProposal, parseKeywords, summarizeProposals } from "./doc-keywords.js";
import { filterSkills, groupSkills, type Skill } from "./skill-groups.js";

describe("skills", () => {
  const skill = (id: string, source: string, more: Partial<Skill> = {}): Skill => ({
    id,
    name: id.replace(/^.*:/, ""),
    source,
    ...more,
  });
  // Deliberately unsorted: "zebra" precedes "alpha", and "docs" precedes "superpowers", so the
  // expected order can't just be the order of the input.
  const skills = [
    skill("zebra", "user"),
    skill("alpha", "user", { description: "Draws CHARTS" }),
    skill("local", "project"),
    skill("shipped", "bundled"),
    skill("docs:search", "plugin", { plugin: "docs" }),
    skill("superpowers:other", "plugin", { plugin: "superpowers" }),
    skill("superpowers:writing-plans", "plugin", { plugin: "superpowers" }),
    skill("superpowers:brainstorming", "plugin", { plugin: "superpowers" }),
  ];

  it("are grouped by their source, after the featured ones, which are listed only once", () => {
    const { featured, sections } = groupSkills(skills);
    expect(featured.map(({ name }) => name)).toEqual(["brainstorming", "writing-plans"]);
    expect(sections.map(({ title, skills: own }) => [title, ...own.map(({ name }) => name)])).toEqual([
      ["superpowers", "other"],
      ["docs", "search"],
      ["Bundled Skills", "shipped"],
      ["User Skills", "alpha", "zebra"],
      ["Project Skills", "local"],
    ]);
  });

  // Spaces around the search and upper or lower case don't matter. "charts" occurs only in a
  // description, and "DOCS:" with its colon only in an id.
  it.each([
    [" charts ", ["alpha"]],
    ["DOCS:", ["docs:search"]],
    ["nothing", []],
  ])("are found by %j", (search, ids) => {
    expect(filterSkills(skills, search).map(({ id }) => id)).toEqual(ids);
  });
});

describe("keyword proposals", () => {
  const row = (kind: KeywordProposal["kind"], current: string | null, proposed: string): KeywordProposal => ({
    kind,
    current,
    proposed,
    reason: "",
    defaultChecked: true,
  });
  const update = row("update", "react 18", "react 19");
  const keep = row("keep", "laravel", "laravel");
  const stale = row("stale", "jquery", "jquery");
  const add = row("add", null, "Laravel");

  // An unticked update keeps "react 18", while an unticked keep or stale row loses its keyword.
  // "Laravel" is not added next to "laravel", but it is once that row is unticked.
  it.each([
    ["all ticked", [update, keep, stale, add], ["react 19", "laravel", "jquery"]],
    ["none ticked", [], ["react 18"]],
    ["one added", [add], ["react 18", "Laravel"]],
  ])("result in these keywords: %s", (_, ticked, keywords) => {
    expect(applyProposals([update, keep, stale, add], (proposal) => ticked.includes(proposal))).toEqual(
      keywords,
    );
  });

  it("are summarized", () => {
    // Rows that add a keyword don't count as changes, so keep and add together still match. Stale
    // and update rows count one each.
    const sums = [[add], [keep, add], [keep, stale], [update, stale]].map(summarizeProposals);
    expect(sums).toEqual([
      "No keywords yet.",
      "Your keywords match the project's dependencies.",
      "1 suggested change",
      "2 suggested changes",
    ]);
    expect(parseKeywords(" react 19,, laravel ,")).toEqual(["react 19", "laravel"]);
  });
});
