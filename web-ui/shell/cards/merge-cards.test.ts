import { describe, expect, it } from "vitest";
import {
  applyCardChanges,
  type CardChange,
  mergeCards,
  type PlacedCard,
  reuseUnchangedCards,
} from "./merge-cards.js";

/** "a:review@3" is card a in Review, updated at time 3. Cards are created in the order of their letters. */
function card(text: string): PlacedCard {
  const [, id = "", columnId = "", time = "1"] = /^(\w):([\w-]+)(?:@(\d+))?$/.exec(text) ?? [];
  return { id, columnId, createdAt: id, updatedAt: time };
}
const cards = (text: string) => text.split(" ").filter(Boolean).map(card);
const listText = (list: readonly PlacedCard[]) =>
  list.map(({ id, columnId }) => `${id}:${columnId}`).join(" ");

describe("mergeCards", () => {
  it.each([
    ["nothing", "", "", ""],
    ["both lists, the active cards first", "b:backlog c:review", "a:done", "b:backlog c:review a:done"],
    [
      "a card that was completed since the active ones were read",
      "a:review@1 b:backlog",
      "a:done@2",
      "b:backlog a:done",
    ],
    [
      "a card that left Done since the done ones were read",
      "a:backlog@2",
      "b:done a:done@1",
      "a:backlog b:done",
    ],
  ])("shows %s", (_, active, done, expected) => {
    expect(listText(mergeCards(cards(active), cards(done)))).toBe(expected);
  });
});

describe("reuseUnchangedCards", () => {
  it("returns the same list if nothing has changed, otherwise reuses the unchanged cards in their new order", () => {
    const before = Array.from({ length: 2000 }, (_, n) => ({ id: `c${n}`, tags: ["x"], title: `Card ${n}` }));
    expect(reuseUnchangedCards(before, structuredClone(before))).toBe(before);

    const after = structuredClone(before);
    after.unshift({ id: "new", tags: [], title: "New" });
    after.splice(5, 1, { id: "c4", tags: ["x"], title: "Renamed" });
    const shared = reuseUnchangedCards(before, after);
    expect(shared.map(({ title }) => title)).toEqual(after.map(({ title }) => title));
    expect(shared.filter((one) => !before.includes(one)).map(({ id }) => id)).toEqual(["new", "c4"]);
  });
});

describe("applyCardChanges", () => {
  const move = (from: string, toColumnId: string): CardChange => ({
    kind: "move",
    card: card(from),
    toColumnId,
  });
  const order = (columnId: string, ids: string): CardChange => ({
    kind: "order",
    columnId,
    cardIds: ids.split(""),
  });

  it.each([
    [
      "a card at its position among all cards",
      "a:backlog b:backlog c:review",
      [move("b:backlog", "review")],
      "a:backlog b:review c:review",
    ],
    [
      "a completed card as the newest",
      "a:review b:backlog c:done",
      [move("a:review", "done")],
      "b:backlog a:done c:done",
    ],
    [
      "a card from Done by its age",
      "a:backlog c:backlog b:done",
      [move("b:done", "backlog")],
      "a:backlog b:backlog c:backlog",
    ],
    ["a card that no list has at the moment", "a:backlog", [move("b:review", "done")], "a:backlog b:done"],
    [
      "where the server has it, once it is there",
      "b:backlog c:done a:done",
      [move("a:review", "done")],
      "b:backlog c:done a:done",
    ],
    ["the last of two moves", "a:backlog", [move("a:backlog", "review"), move("a:review", "done")], "a:done"],
    [
      "a new order, and behind it what came since",
      "a:review d:review b:backlog c:review",
      [order("review", "ca")],
      "c:review a:review b:backlog d:review",
    ],
  ])("shows %s", (_, list, changes, expected) => {
    expect(listText(applyCardChanges(cards(list), changes))).toBe(expected);
  });
});
