/*
 * Tests the plain functions behind the card sections with small hand-made data: assignee texts,
 * scope entries, dependency rows and file addresses. No component is rendered and no server is
 * called, so the cases pin down rules such as precedence, ignored case and missing entries.
 */
import { describe, expect, it } from "vitest";
import { splitAssigneeNames, suggestPeople, withAssignee } from "./assignee-names.js";
import { cardAssetUrl, isPicture } from "./card-attachments.js";
import { type CardScope, cardScopeEntry, suggestedTitles } from "./card-scope-entry.js";
import { dependencyRows, dependencyTone, downstreamCandidates } from "./dependency-rows.js";

describe("assignees", () => {
  it("are read from text that people type", () => {
    // Covers trimming, a repeat in another case, and the empty parts left by extra commas. "Ana"
    // survives because it comes first.
    expect(splitAssigneeNames(" Ana , ana,Ben,, ")).toEqual(["Ana", "Ben"]);
  });

  it.each([
    [" Cid ", "Ana, Ben, Cid"],
    ["ana", null],
    ["  ", null],
  ])("are extended by %j to %j", (name, text) => {
    expect(withAssignee(["Ana", "Ben"], name)).toBe(text);
  });

  it("are suggested by name and address, unless they are listed", () => {
    const people = [
      { id: 1, name: "Ana", email: "ana@example.test" },
      { id: 2, name: "Ben", email: null },
      { id: 3, name: "", email: "ben@example.test" },
      { id: 4, name: "Cid", email: "benny@example.test" },
    ];
    // "ANA" is listed in another case and still hides person 1. Person 3 never appears, because
    // the name is empty, although the address matches " BEN ". Person 4 matches through "benny" in
    // the address.
    const idsOf = (search: string) => suggestPeople(people, ["ANA"], search).map(({ id }) => id);
    expect([idsOf(""), idsOf(" BEN ")]).toEqual([
      [2, 4],
      [2, 4],
    ]);
    // These people have no `email` at all, which has to work like null. The 40 matches are cut to
    // 30.
    const crowd = Array.from({ length: 40 }, (_, id) => ({ id, name: `P${id}` }));
    expect(suggestPeople(crowd, [], "")).toHaveLength(30);
  });
});

describe("a card's relation to the scope", () => {
  // Only `partialItemId` varies, because it alone decides between the badges "out" and "partial".
  const flag = (partialItemId: string | null): CardScope["flag"] => ({
    ...{ id: "f", scopeId: "s", kind: "card", ref: "c1", title: "Card", builtAt: "", reason: "New page" },
    ...{ exclusionId: null, partialItemId, state: "open", resolvedItemId: null, resolvedBy: null },
    ...{ resolvedAt: null, createdAt: "" },
  });
  const link: CardScope["links"][number] = {
    ...{ id: "l", scopeId: "s", itemId: "i1", kind: "card", ref: "c1", title: "Card", prState: null },
    ...{ source: "manual", createdBy: "Ann", createdAt: "" },
  };
  // The neutral scope that the cases below extend. It knows titles for i1 and i2 only, so a link
  // to any other id has no title.
  const none: CardScope = { links: [], flag: null, suggestion: null, itemTitles: { i1: "Shop", i2: "Blog" } };

  // The first case has a flag and a valid link, and the flag wins. In the fourth, the link points
  // to "gone", which has no title, so the result is null, as for a card with no relation.
  it.each([
    [
      { ...none, flag: flag(null), links: [link] },
      { badge: "out", itemTitle: null },
    ],
    [
      { ...none, flag: flag("i1") },
      { badge: "partial", itemTitle: null },
    ],
    [
      { ...none, links: [link] },
      { badge: "linked", itemTitle: "Shop" },
    ],
    [{ ...none, links: [{ ...link, itemId: "gone" }] }, null],
    [none, null],
  ])("is shown by a badge (%#)", (scope, entry) => {
    expect(cardScopeEntry(scope)).toEqual(entry);
  });

  it("is suggested only with known titles", () => {
    const found = { verdict: "in" as const, exclusionId: null, reason: "", matchedAt: "" };
    // Every plain object inherits `toString`, so a simple lookup would return a function as a
    // title. The own-property check drops it. The result keeps the order of the suggestion, i2
    // before i1.
    const scope = { ...none, suggestion: { ...found, itemIds: ["i2", "toString", "i1"] } };
    expect(suggestedTitles(scope)).toEqual(["Blog", "Shop"]);
  });
});

describe("dependencies", () => {
  const cards = [
    { id: "a", title: "Alpha", columnId: "done" },
    { id: "b", title: "Beta", columnId: "backlog" },
    { id: "t", title: "Trashed", columnId: "trash" },
  ];

  it("name the other cards, even one that no longer exists", () => {
    // The last dependency joins two other cards and must appear in neither list. "gone" is not
    // among the cards, so its id stands in for the title and its column is empty.
    const dependencies = [
      { from: "a", to: "me" },
      { from: "me", to: "b" },
      { from: "gone", to: "me" },
      { from: "a", to: "b" },
    ];
    expect(dependencyRows(dependencies, cards, "me")).toEqual({
      blockedBy: [
        { id: "a", title: "Alpha", column: "done" },
        { id: "gone", title: "gone", column: "" },
      ],
      blocks: [{ id: "b", title: "Beta", column: "backlog" }],
    });
  });

  // The two review cases differ only in the session and show that it outranks the column, while
  // the first case shows that it does not outrank "done".
  it.each([
    ["done", true, "done"],
    ["in_progress", false, "running"],
    ["review", true, "running"],
    ["review", false, "review"],
    ["trash", false, "blocked"],
    ["backlog", false, "neutral"],
  ])("on a card in %s, with a session: %s, are marked as %s", (column, hasSession, tone) => {
    expect(dependencyTone(column, hasSession)).toBe(tone);
  });

  it("are offered for cards that can still wait", () => {
    const idsOf = (search: string) => downstreamCandidates(cards, "me", ["a"], search).map(({ id }) => id);
    // Card "a" already waits and "t" is in the trash, which leaves "b". The search for "alpha"
    // therefore finds nothing, although a card has that title.
    expect([idsOf(" "), idsOf("BET"), idsOf("alpha")]).toEqual([["b"], ["b"], []]);
    // Seen from "b" with no existing dependencies, "a" is the one card left: a card cannot wait
    // for itself, and "t" is still excluded.
    expect(downstreamCandidates(cards, "b", [], "")).toHaveLength(1);
  });
});

it("builds the address of a card's file, and recognises pictures", () => {
  // The space becomes a plus sign and the ampersand is escaped, so the address still has exactly
  // three parameters.
  expect(cardAssetUrl("my site", "c1", "a&b.png")).toBe(
    "/api/card-asset?slug=my+site&cardId=c1&name=a%26b.png",
  );
  expect([isPicture("Photo.JPG"), isPicture("plan.pdf")]).toEqual([true, false]);
});
