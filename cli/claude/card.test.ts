/*
 * Checks how a card is found by its name, whose card it is, and whether its repositories fit the
 * request. The cases change single facts of one shared user and board, so each shows which fact
 * decides.
 */
import { describe, expect, it } from "vitest";
import type { ListedCard } from "../../server/api/board/card-view.js";
import { assertSameRepos, findOpenCardByName, isOwnCard } from "./card.js";

const me = { teamworkId: 7, name: "Ann Lee", sub: "ann" };
const ownership = { me, isShared: true, hasSession: () => false };
/**
 * The spaces around the title make each match by name depend on trimming.
 */
const card = (id: string, columnId = "backlog"): ListedCard => ({
  id,
  title: " Fix tax ",
  columnId,
  prompt: "",
  isolation: "direct",
  baseRef: "main",
  autoReview: true,
  tags: [],
  createdAt: "",
  updatedAt: "",
});

// The order of the checks matters here. Two known account ids decide alone, so "bob" isn't the
// caller even under the name "Ann Lee". Without them, an equal user id or an equal name is enough.
// Two empty names don't match.
describe("isOwnCard", () => {
  it.each([
    ["of a board that nobody else sees", {}, { isShared: false }, true],
    ["that ran on this machine", { primaryAssigneeSub: "bob" }, { hasSession: () => true }, true],
    ["of the same person", { primaryAssigneeSub: "ann", primaryAssigneeName: "Other" }, {}, true],
    [
      "of another person of that name",
      { primaryAssigneeSub: "bob", primaryAssigneeName: "Ann Lee" },
      {},
      false,
    ],
    ["with the same Teamwork user", { primaryAssigneeUserId: "7" }, {}, true],
    ["with the same name", { primaryAssigneeUserId: 8, primaryAssigneeName: " ann lee" }, {}, true],
    ["of nobody", {}, {}, false],
    ["of nobody, for somebody unknown", {}, { me: { teamworkId: null, name: "", sub: null } }, false],
  ])("checks the owner of a card %s", (_, fields, facts, expected) => {
    expect(isOwnCard({ id: "a", ...fields }, { ...ownership, ...facts })).toBe(expected);
  });
});

describe("findOpenCardByName", () => {
  // On a board that isn't shared every card is the caller's own, so only the title and the column
  // decide.
  const find = (cards: ListedCard[]) =>
    findOpenCardByName(cards, "Fix tax", { ...ownership, isShared: false });

  it("ignores cards that are done or in the trash", () => {
    expect(find([card("a", "done"), card("b", "trash"), card("c", "review")])?.id).toBe("c");
    expect(find([card("a", "done"), { ...card("b"), title: "Fix" }])).toBeNull();
  });

  it("refuses to choose between two cards", () => {
    expect(() => find([card("a"), card("b", "review")])).toThrow(
      'Several of your open cards are named "Fix tax": a (backlog), b (review). Use a unique name.',
    );
  });
});

// `undefined` means that the user named no repositories, so there is nothing to compare. The order
// of the names doesn't matter.
it.each([
  [["app", "api"], ["api", "app"], null],
  [["app", "api"], undefined, null],
  [
    ["app", "api"],
    ["app"],
    'Card a "Fix" works in app, api. Change its repositories on the board, or use another name.',
  ],
])("compares the repositories %j of a card with the requested %j", (repos, wanted, refusal) => {
  // Only cards with the isolation "worktree" are compared. With another one, the check would pass
  // whatever the names are.
  const check = () => assertSameRepos({ id: "a", title: "Fix", isolation: "worktree", repos }, wanted);
  if (refusal) expect(check).toThrow(refusal);
  else expect(check).not.toThrow();
});
