/*
 * Checks the pure rules behind the task list: how cards are grouped, filtered, assigned to an
 * owner and folded. Small builders make cards and columns with just the fields that these rules
 * read.
 */
import { describe, expect, it } from "vitest";
import { cardOwnership, isSectionOpen, railSections, visibleCards } from "./rail-rules.js";

const me = { teamworkId: 7, name: "Ada", sub: "sub-ada" };
/**
 * The blank name counts as no name, so with both ids null this user is unknown.
 */
const nobody = { teamworkId: null, name: " ", sub: null };
const card = (id: string, columnId: string, primaryAssigneeName?: string) => ({
  ...{ id, columnId, primaryAssigneeName },
});
const column = (id: string, position: number) => ({ id, title: id, position });

it("lists columns by position, cards in the server's order, and the trash last", () => {
  // No column has the id "gone", so card 4 must appear in no section. Card 3 stays before card 1,
  // because cards aren't sorted.
  const cards = [card("3", "b"), card("1", "b"), card("2", "trash"), card("4", "gone")];
  const sections = railSections([column("b", 1), column("a", 0)], cards);
  expect(sections.map(({ id, cards: own }) => [id, ...own.map((each) => each.id)])).toEqual([
    ["a"],
    ["b", "3", "1"],
    ["trash", "2"],
  ]);
  expect(railSections([column("a", 0)], [])).toHaveLength(1);
});

describe("the filter for the user's own cards", () => {
  const cards = [card("1", "a", "Ada L"), card("2", "a", "Bob"), card("3", "a", "Cid")];
  it.each([
    ["leaves mine and the open card", true, me, ["1", "3"]],
    ["is off", false, me, ["1", "2", "3"]],
    ["means nothing while nobody knows me", true, nobody, ["1", "2", "3"]],
  ])("%s", (_, isMineOnly, who, ids) => {
    expect(visibleCards(cards, isMineOnly, who, "3").map(({ id }) => id)).toEqual(ids);
  });
});

// In the second case the name is mine, but the sub "x" differs from "sub-ada", and the sub
// decides.
it.each([
  ["mine by name", { assignee: "Ada L" }, "mine"],
  ["another's, whatever the name says", { primaryAssigneeName: "Ada", primaryAssigneeSub: "x" }, "other"],
  ["nobody's", {}, "unassigned"],
])("recognises a card that is %s", (_, owned, ownership) => {
  expect(cardOwnership(owned, me)).toBe(ownership);
});

// The open card is in "qa" each time. An explicit false still folds that column.
it.each([
  ["work", "in_progress", {}, true],
  ["the open card", "qa", {}, true],
  ["nothing of either", "done", {}, false],
  ["what was folded", "qa", { qa: false }, false],
  ["what was opened", "done", { done: true }, true],
])("decides whether a section is open: %s", (_, id, openSections, isOpen) => {
  expect(isSectionOpen(id, openSections, "qa")).toBe(isOpen);
});
