import { describe, expect, it } from "vitest";
import { defaultColumns } from "../../common/records/columns.js";
import type { ListedCard } from "../shell/cards/types.js";
import {
  canMoveCard,
  canOrderColumns,
  findBlockers,
  findCards,
  newestCards,
  placeCards,
} from "./board-rules.js";

const later = { id: "later", title: "Later", locked: false, gateType: null, position: 4 } as const;
const columns = [...defaultColumns(), later].reverse();
const ungated = columns.map((column) => ({ ...column, gateType: null }));

function card(id: string, columnId = "backlog", part: Partial<ListedCard> = {}): ListedCard {
  const times = { createdAt: "2026-01-01T00:00:00Z", updatedAt: "2026-01-01T00:00:00Z" };
  const work = { prompt: "", isolation: "worktree", baseRef: "main", autoReview: true, tags: [] } as const;
  return { id, title: `Card ${id}`, columnId, ...work, tags: [], ...times, ...part };
}

describe("canMoveCard", () => {
  it.each([
    ["into the review", "backlog", "review", true],
    ["past the review", "backlog", "done", false],
    ["past it to a later column", "in-progress", "later", false],
    ["on from the review", "review", "done", true],
    ["back from the review", "review", "backlog", true],
    ["from the trash to Done", "trash", "done", true],
    ["to the trash", "done", "trash", true],
  ])("%s", (_, from, to, expected) => {
    expect(canMoveCard(columns, from, to)).toBe(expected);
    expect(canMoveCard(ungated, from, to)).toBe(true);
  });
});

describe("canOrderColumns", () => {
  it.each([
    ["Done first", ["done", "backlog", "in-progress", "review"], true],
    ["work after its review", ["backlog", "review", "in-progress", "done"], false],
    ["the same in the older spelling", ["review", "in_progress"], false],
  ])("%s", (_, ids, expected) => {
    expect(canOrderColumns(columns, ids)).toBe(expected);
    expect(canOrderColumns(ungated, ids)).toBe(true);
  });
});

it("finds the first visible card that blocks another one", () => {
  const shown = [card("a", "done"), card("b", "trash"), card("c"), card("d", "review", { title: "" })];
  const waits = (to: string, ...from: string[]) => from.map((id) => ({ from: id, to }));
  const dependencies = [...waits("x", "a", "hidden", "c", "d"), ...waits("y", "a", "b"), ...waits("z", "d")];
  expect([...findBlockers(dependencies, shown)]).toEqual([
    ["x", "Card c"],
    ["z", "d"],
  ]);
});

it("keeps a card in review while the user is asked for its time, whatever its column", () => {
  const cards = [card("a", "done"), card("b", "done"), card("c", "review")];
  const cardsIn = placeCards(cards, columns, new Set(["a"]));
  const ids = ["done", "review", "backlog"].map((id) => cardsIn(id).map((one) => one.id));
  expect(ids).toEqual([["b"], ["a", "c"], []]);
});

it("shows a card in the backlog if its column no longer exists", () => {
  const cardsIn = placeCards([card("a", "gone"), card("b", "in_progress")], columns, new Set());
  expect(["backlog", "in-progress"].map((id) => cardsIn(id).map((one) => one.id))).toEqual([["a"], ["b"]]);
});

it.each([
  ["", "a b"],
  ["  CARD B ", "b"],
  ["secret", "a"],
  ["a secret", ""],
  ["joão", "a"],
])("finds by id, title and prompt: %j", (search, expected) => {
  const cards = [card("a", "backlog", { prompt: "The Secret of Joa\u0303o" }), card("b")];
  expect(
    findCards(cards, search)
      .map(({ id }) => id)
      .join(" "),
  ).toBe(expected);
});

it("returns the done cards that were changed last, and puts those without a time at the end", () => {
  const day = (n: number) => `2026-01-${String(n).padStart(2, "0")}T00:00:00Z`;
  const cards = Array.from({ length: 26 }, (_, n) => card(`${n}`, "done", { updatedAt: n ? day(n) : "" }));
  const ids = newestCards(cards).map(({ id }) => Number(id));
  expect(ids).toEqual(Array.from({ length: 25 }, (_, n) => 25 - n));
});
