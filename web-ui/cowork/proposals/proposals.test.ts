/*
 * Checks two pure conversions without rendering anything: the intake form to a proposal and back,
 * and catalog groups to proposal families.
 */
import { expect, it } from "vitest";
import { EMPTY_FORM, formOf, proposalOf } from "./intake-form.js";
import { familyLabel, type ProposalFamily, proposalFamilies } from "./proposal-families.js";

// The comma in "2,500" belongs to a number and doesn't split, but "1, 2 calls" splits because a
// space follows, and "calls,Report" splits without one. Blank parts are dropped, so " , " gives an
// empty list.
it.each([
  ["$2,500 ad spend, 4 posts", ["$2,500 ad spend", "4 posts"]],
  ["Setup, 2,000 flyers,", ["Setup", "2,000 flyers"]],
  ["Week 1, 2 calls,Report", ["Week 1", "2 calls", "Report"]],
  [" , ", []],
])("splits what a package includes: %j", (inclusions, parts) => {
  const packages = [{ name: "Growth", price: "", summary: "", inclusions }];
  const proposal = proposalOf({ ...EMPTY_FORM, packages });
  expect(proposal.packages[0]?.inclusions).toEqual(parts);
  expect(proposalOf(formOf(proposal))).toEqual(proposal);
});

it("leaves out families that contain only the project architect", () => {
  const skill = (id: string) => ({
    ...{ id, label: id, description: "", sampleSummary: "", hasSkill: true, inputs: [], result: null },
  });
  // The id "constructor" is also a property that plain objects inherit, so a careless lookup of
  // labels by id would find a function. The expected label is the id, not the group's own "x".
  const groups = [
    { id: "ux", label: "ux", skills: [skill("sitemap"), skill("project-architect")] },
    { id: "constructor", label: "x", skills: [skill("a")] },
    { id: "other", label: "other", skills: [skill("project-architect")] },
  ];
  const summaryOf = ({ id, deliverables }: ProposalFamily) => [
    familyLabel({ id, deliverables }),
    deliverables.length,
  ];
  expect(proposalFamilies(groups).map(summaryOf)).toEqual([
    ["UX & Structure", 1],
    ["constructor", 1],
  ]);
});
