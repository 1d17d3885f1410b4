/*
 * Tests the edits of a scope under review, the search for a section in a document's text, and the
 * handling of dates. Cases that track merges or blocked items pass the result of an edit function
 * to `applyScopeEdit`, which carries both lists from one review state to the next. The cases can
 * share one saved document, because the edit functions return new objects and leave their input as
 * it was.
 */
import { describe, expect, it } from "vitest";
import type { ScopeDocument } from "../records/scope.js";
import { formatScopeDate, formatScopeRange, isScopeDate, scopeDateInputValue } from "./dates.js";
import {
  addScopeItem,
  applyScopeEdit,
  blockScopeItems,
  changeScopeItem,
  deleteScopeItems,
  isSameScope,
  mergeChosenItems,
  mergeScopeItems,
  type ScopeReview,
} from "./review.js";
import { findSectionReference } from "./section-reference.js";

/**
 * Item c repeats the reference of a and is unverified. A merge therefore shows that a repeated
 * reference is added only once, and that one unverified source makes the result unverified.
 */
const saved: ScopeDocument = {
  milestones: [
    { id: "m", name: "M", startWeek: null, endWeek: null, start: null, due: null, sourceRef: "§1" },
  ],
  items: ["a", "b", "c"].map((id) => ({
    ...{ id, title: id.toUpperCase(), description: `About ${id}.`, milestoneId: "m" },
    ...{ sourceRef: id === "c" ? "§a" : `§${id}`, sourceVerified: id !== "c" },
  })),
  exclusions: [],
  ...{ dateNote: null, projectStart: null, projectEnd: null },
};
const review: ScopeReview = { doc: saved, merges: [], blocked: [] };
const links = [{ kind: "card", ref: "1", title: "Pay" }];

describe("a scope under review", () => {
  it("merges chosen items into the first one, together with their links", () => {
    // The order of the set doesn't matter: a comes first in the document, so it is the target
    // although c was chosen first.
    const { doc, merges } = applyScopeEdit(review, mergeChosenItems(saved, new Set(["c", "a", "b"])), saved);
    expect(merges).toEqual([
      { from: "b", into: "a" },
      { from: "c", into: "a" },
    ]);
    expect(doc.items).toEqual([
      {
        ...saved.items[0],
        description: "About a. About b. About c.",
        sourceRef: "§a; §b",
        sourceVerified: false,
      },
    ]);
  });

  it("keeps the title of a merged item without a description", () => {
    // The blank description trims to nothing, so the merge falls back to the title.
    const { doc } = changeScopeItem(saved, "b", { title: "Invoices", description: " " });
    expect(mergeScopeItems(doc, "b", "a").doc.items[0]?.description).toBe("About a. Invoices");
  });

  it("moves links to the item that another one was finally merged into", () => {
    const once = applyScopeEdit(review, mergeScopeItems(saved, "a", "b"), saved);
    // The earlier record a → b is redirected to c before b → c is added, so no record points to an
    // item that is gone.
    const twice = applyScopeEdit(once, mergeScopeItems(once.doc, "b", "c"), saved);
    expect(twice.merges).toEqual([
      { from: "a", into: "c" },
      { from: "b", into: "c" },
    ]);
    // Deleting c drops both records, because their target is no longer in the document.
    expect(applyScopeEdit(twice, deleteScopeItems(twice.doc, new Set(["c"])), saved).merges).toEqual([]);
    expect(applyScopeEdit(review, mergeScopeItems(saved, "a", "b"), null).merges).toEqual([]);
  });

  it("gives a new item an id that never had any links", () => {
    const { doc } = addScopeItem(saved, "m", " New ");
    expect(doc.items.at(-1)).toMatchObject({ id: "N1", title: "New", sourceRef: "Added in review" });
    // The new number is one above the highest in the document and the known ids: N1 and N7 give
    // N8, while "x" doesn't fit the pattern and is ignored.
    expect(addScopeItem(doc, "m", "Next", ["N7", "x"]).doc.items.at(-1)?.id).toBe("N8");
    // `toBe` compares identity: a rejected addition returns the same document object, not a copy.
    expect(addScopeItem(saved, "gone", "New").doc).toBe(saved);
    expect(addScopeItem(saved, "m", " ").doc).toBe(saved);
  });

  it("restores an item with linked work, and reports it until it is changed", () => {
    const without = applyScopeEdit(review, deleteScopeItems(saved, new Set(["b"])), saved);
    // "gone" is in neither the saved document nor the current one, so it is neither restored nor
    // reported.
    const back = blockScopeItems(
      without,
      [
        { itemId: "b", links },
        { itemId: "gone", links },
      ],
      saved,
    );
    // A restored item goes to the end, not back to its old position.
    expect(back.doc.items.map(({ id }) => id)).toEqual(["a", "c", "b"]);
    expect(back.blocked).toEqual([{ item: saved.items[1], links }]);
    const other = applyScopeEdit(back, changeScopeItem(back.doc, "a", { title: "x" }), saved);
    expect(other.blocked).toHaveLength(1);
    // A note stays only while the item's fields equal those noted, so a new title for b removes
    // it.
    expect(applyScopeEdit(back, changeScopeItem(back.doc, "b", { title: "x" }), saved).blocked).toEqual([]);
  });

  it("is unchanged after an edit is undone", () => {
    const { doc } = changeScopeItem(saved, "a", { title: "x" });
    expect(isSameScope(doc, saved)).toBe(false);
    expect(isSameScope(changeScopeItem(doc, "a", { title: "A" }).doc, saved)).toBe(true);
    expect(isSameScope({ ...saved, projectEnd: "2026-01-01" }, saved)).toBe(false);
  });
});

describe("findSectionReference", () => {
  const text =
    "[page 1]\n4 About\n  ## 3.2 Hosting and support\n13.2 Other\nSection 5: Training\nMind the (gap)\nBlog | 6.1 | Rocket |\nShop   and till\nThe 21 pages\nסעיף 20 – תחזוקה\n第２２条 保守\n21. Terms";
  // Page references are removed first, so "p. 4" can't find "4 About". For "§21", plain numbers
  // and section signs are tried before other words, otherwise the earlier "The 21 pages" would
  // win. A number without a heading, such as 9.9, falls back to the words after it.
  it.each([
    ["§3.2 Hosting", "3.2 Hosting and support"],
    ["§3 Whatever, p. 4", null],
    ["section 5", "5: Training"],
    ["§9.9 Mind the (gap), pp. 3", "Mind the (gap)"],
    ["HOSTING AND", "Hosting and"],
    ["§6.1 Rocket", "6.1 | Rocket |"],
    ["6.2 shop and till", "Shop   and till"],
    ["6.2 Blog 6.1", "Blog | 6.1"],
    ["§20 תחזוקה, p. 1", "20 – תחזוקה"],
    ["§21", "21. Terms"],
    ["§22 保守", "２２条 保守"],
    ["p. 4", null],
    ["§", null],
  ])("looks up %j", (reference, expected) => {
    const range = findSectionReference(text, reference);
    // A null range passes through `&&`, so rows that expect null are compared with null itself.
    expect(range && text.slice(range.start, range.end)).toBe(expected);
  });
});

describe("dates", () => {
  // "2026-02-30" fits the pattern, but `Date.UTC` rolls it over to March 2, so the month no longer
  // matches.
  it.each([
    ["2026-02-28", true],
    ["2026-02-30", false],
    ["1999-05-01", false],
    ["0026-04-15", false],
    ["2026-2-3", false],
  ])("accepts %s as a date: %s", (text, expected) => {
    expect(isScopeDate(text)).toBe(expected);
  });

  // An empty text removes a saved date only if the field is readable. A complete date with an
  // implausible year, such as 0202, is skipped.
  it.each([
    [null, "", false, "skip"],
    ["2026-01-01", "", false, null],
    ["2026-01-01", "", true, "skip"],
    ["2026-01-01", "2026-01-01", false, "skip"],
    [null, "0202-04-15", false, "skip"],
    [null, "2026-04-15", false, "2026-04-15"],
  ])("knows what to save when a field of %j is left with %j", (before, text, isUnreadable, expected) => {
    expect(scopeDateInputValue(before, text, isUnreadable)).toBe(expected);
  });

  it("formats dates the same everywhere", () => {
    // The time is cut off and the day is formatted in UTC, so the local time zone can't shift it.
    expect(formatScopeDate("2026-03-04T23:59:00Z")).toBe("Mar 4, 2026");
    expect(formatScopeRange("2026-03-04", "2026-06-30")).toBe("Mar 4 – Jun 30, 2026");
    expect(formatScopeRange("2025-12-01", "2026-02-02")).toBe("Dec 1, 2025 – Feb 2, 2026");
  });
});
