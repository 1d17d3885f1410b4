/*
 * Checks the functions that edit cards in memory, with times given by the tests, so no file is
 * needed. `putInColumn` and `putInTrash` change the card they get, so the first group looks at
 * that same card afterwards. The other tests compare ids, because `selectCards` and `orderColumn`
 * return lists.
 */
import { describe, expect, it } from "vitest";
import type { Card } from "../../../common/records/board.js";
import { orderColumn, putInColumn, putInTrash, selectCards } from "./board-edits.js";
import { newCard } from "./new-card.js";
import { cardInput } from "./project.fixture.js";

const card = (id: string, more: Partial<Card> = {}): Card => ({ ...newCard(id, cardInput(id)), ...more });
const at = (ms: number) => new Date(ms);

describe("a card's time In Progress", () => {
  it.each([
    ["leaving In Progress", "in-progress", "review", { totalTimeMs: 95_000, inProgressSince: null }],
    ["the column's older name", "in_progress", "done", { totalTimeMs: 95_000, inProgressSince: null }],
    ["entering it", "backlog", "in-progress", { totalTimeMs: 5_000, inProgressSince: 100_000 }],
    ["between its two names", "in-progress", "in_progress", { totalTimeMs: 5_000, inProgressSince: 10_000 }],
    ["a move elsewhere", "review", "done", { totalTimeMs: 5_000, inProgressSince: null }],
  ])("is correct after %s", (_, from, to, expected) => {
    // Both names of the column begin with "in", and no other column here does. A card that starts
    // at 10,000 and leaves at 100,000 adds 90,000 to its 5,000, which gives 95,000.
    const inProgressSince = from.startsWith("in") ? 10_000 : null;
    const moved = card("a", { columnId: from, totalTimeMs: 5_000, inProgressSince });
    putInColumn(moved, to, at(100_000));
    expect(moved).toMatchObject({ ...expected, columnId: to, updatedAt: at(100_000).toISOString() });
  });

  it("stops counting in the trash, so that a restored card isn't billed for its time there", () => {
    const moved = card("a", { columnId: "in-progress", inProgressSince: 10_000 });
    putInTrash(moved, at(20_000));
    expect(moved).toMatchObject({ trashedAt: 20_000, totalTimeMs: 10_000, inProgressSince: null });
    // The total stays 10,000 although it is now 90,000, because entering the trash set the start
    // time to null and nothing is left to add.
    putInColumn(moved, "backlog", at(90_000));
    expect(moved).toMatchObject({ trashedAt: null, totalTimeMs: 10_000, inProgressSince: null });
  });
});

describe("selectCards", () => {
  const cards = [
    card("b", { createdAt: "2025-01-02", updatedAt: "2025-01-02" }),
    card("a", { createdAt: "2025-01-02", updatedAt: "2025-01-03" }),
    card("old", { createdAt: "2024-01-01", updatedAt: "2025-01-09" }),
    card("new", { createdAt: "2025-01-05", updatedAt: "2025-01-05", columnId: "done" }),
  ];

  // The limit 3.9 is rounded down to 3. "a" and "b" were created at the same time, so their ids
  // decide.
  it.each([
    ["everything in stored order", undefined, {}, ["b", "a", "old", "new"]],
    ["the newest of the board", undefined, { limit: 3.9 }, ["new", "a", "b"]],
    ["the last updated of a column", "backlog", { limit: 2 }, ["old", "a"]],
    ["no limit for 0", "backlog", { limit: 0 }, ["b", "a", "old"]],
    ["nothing of an excluded column", "done", { excludeColumns: ["done"] }, []],
  ])("returns %s", (_, columnId, query, expected) => {
    expect(selectCards(cards, columnId, query).map(({ id }) => id)).toEqual(expected);
  });
});

it("puts a column's named cards first, each once, and leaves the other columns as they are", () => {
  const cards = [
    card("a"),
    card("x", { columnId: "done" }),
    card("b"),
    card("c"),
    card("y", { columnId: "done" }),
  ];
  const ids = (named: string[]) => orderColumn(cards, "backlog", named).map(({ id }) => id);
  // "x" is in another column and "none" doesn't exist, but both take up a position: "c" gets 0,
  // "a" gets 3, and the unnamed "b" follows with 4.
  expect(ids(["c", "x", "none", "a"])).toEqual(["x", "y", "c", "a", "b"]);
  // The last position of a repeated id counts: "b" gets 1, while "a" and "c" share 2 and keep
  // their order.
  expect(ids(["b", "b"])).toEqual(["x", "y", "b", "a", "c"]);
});
