/*
 * Checks the steps that turn one scope value into another: an agent's raw answer into a document,
 * source references into verified or unverified ones, a project's state into card badges, and a
 * document into prompt text. The builders below make a small valid document, and the tests
 * override the fields they are about. Links, suggestions and the exact summary text rely on the
 * default ids, so changing one of those breaks several tests. All calls are synchronous and share
 * no state that a test changes.
 */
import { describe, expect, it } from "vitest";
import type {
  ScopeDocument,
  ScopeFlag,
  ScopeItem,
  ScopeLink,
  ScopeState,
} from "../../../common/records/scope.js";
import { savedScope } from "../../../test/bench/index.js";
import { cardScopeBadges, cardScopeOf } from "./card-badges.js";
import { parseScopeExtraction } from "./extract-scope.js";
import { scopeSummaryText } from "./scope-summary.js";
import type { ScopeSuggestions } from "./suggestions.js";
import { verifyScopeSources } from "./verify-sources.js";

/**
 * The summary shows the last six characters of an id, so this item appears there as 000001.
 * Overrides are spread last and win over the defaults.
 */
const item = (more: Partial<ScopeItem> = {}): ScopeItem => ({
  id: "item-000001",
  title: "Shop",
  description: "Sells things.",
  milestoneId: "m1",
  sourceRef: "§1",
  sourceVerified: true,
  ...more,
});
/**
 * Has a due date because a phase without one never gets a warning in the summary.
 */
const phase = {
  id: "m1",
  name: "Build",
  startWeek: null,
  endWeek: null,
  start: "2026-03-01",
  due: "2026-04-01",
  sourceRef: "§1",
};
const document = (more: Partial<ScopeDocument> = {}): ScopeDocument => ({
  milestones: [phase],
  items: [item()],
  exclusions: [],
  dateNote: null,
  projectStart: null,
  projectEnd: null,
  ...more,
});

describe("parseScopeExtraction", () => {
  // The extra manualDates property is something an agent could add on its own. The parser must
  // drop it.
  const answer = {
    milestones: [{ ...phase, id: "M1", manualDates: true }],
    items: [{ id: "S1", title: "Shop", description: "", milestoneId: "M1", sourceRef: "§1" }],
    exclusions: [],
    dateNote: null,
  };
  // Builds the outer JSON whose result field is a string. A string is passed through as it is, so
  // a test can supply broken JSON or plain prose.
  const parse = (result: unknown) =>
    parseScopeExtraction(
      JSON.stringify({ result: typeof result === "string" ? result : JSON.stringify(result) }),
    );

  it("gives everything new ids, and repairs an agent's JSON", () => {
    // A string pattern replaces just the first match, which puts a trailing comma after the only
    // milestone. Together with the Markdown fence, this makes the answer invalid for a plain
    // JSON.parse.
    const text = JSON.stringify(answer).replace("}],", "},],");
    const { milestones, items } = parse(`\`\`\`json\n${text}\n\`\`\``);
    // The milestone gets a new id, so the item's reference has to be rewritten to the same one.
    expect(items[0]).toMatchObject({ milestoneId: milestones[0]?.id, sourceVerified: true });
    expect([items[0]?.id, milestones[0]?.id]).not.toContain("M1");
    expect(milestones[0]).not.toHaveProperty("manualDates");
  });

  // Ids must be unique across milestones and items together: the repeated id here is an item that
  // is also called M1. The messages are matched as substrings, so the schema case can stop before
  // the details.
  it.each([
    ["an id twice", { ...answer, items: [{ ...answer.items[0], id: "M1" }] }, "Extraction repeats an id."],
    [
      "an unknown phase",
      { ...answer, items: [{ ...answer.items[0], milestoneId: "M2" }] },
      "Item S1 points at unknown milestone M2.",
    ],
    ["no items", { ...answer, items: [] }, "Extraction did not match the scope schema: "],
    ["no JSON", "Sorry", "Claude's result is not valid JSON. First 200 chars: Sorry"],
  ])("refuses %s", (_, result, message) => {
    expect(() => parse(result)).toThrow(message);
  });
});

describe("verifyScopeSources", () => {
  // Mixes what a contract may contain after text extraction: page markers, Markdown, doubled
  // spaces, table pipes, a cell that wraps, right-to-left text, full-width digits and an accent
  // stored as a separate character.
  const text = `[page 1]
# 4.2 Data  Migration
see 14.2 and 4.21
> **5. Training** of the team
7
Section 8: Reporting
Appendix with 9 pages
Blog | 12 | Rocket with
crew |
סעיף 20 – תחזוקה
第２１条 保守
Cla\u0301usula 22 – Manutenção`;

  // A section number has to match as a whole, so 14.2 does not prove §1.4. A number in the middle
  // of a sentence is no section either, which is why §9 fails on "Appendix with 9 pages". A wrong
  // number can still pass if its title is found, as with §4.3 Data Migration. Page markers are not
  // content, so "page 1" fails.
  it.each([
    ["§4.2 Reporting on nothing, p. 9", true],
    ["§4.3 Data Migration, pp 12", true],
    ["§4.21 Whatever", true],
    ["§1.4 Whatever", false],
    ["Section 5 Training", true],
    ["Section 5 Cooking", false],
    ["§8 Reporting", true],
    ["§9 pages", false],
    ["§7", true],
    ["Training of the team", false],
    ["data migration", true],
    ["Appendix with 9 pages", true],
    ["§12 Rocket with crew", true],
    ["Blog 12 Rocket", true],
    ["page 1", false],
    ["the", false],
    ["§20 תחזוקה, p. 1", true],
    ["§21 保守", true],
    ["§22 Manutenção", true],
    ["§23 保守", false],
  ])("checks whether %j is in the document: %s", (sourceRef, expected) => {
    // The item starts out as verified, so the cases that expect false show that the check
    // overwrites the earlier value.
    const { items } = verifyScopeSources(document({ items: [item({ sourceRef })] }), text);
    expect(items[0]?.sourceVerified).toBe(expected);
  });
});

describe("badges", () => {
  const link = (ref: string, itemId = "item-000001"): ScopeLink => ({
    ...{ id: ref, scopeId: "s", itemId, kind: "card", ref, title: "T", prState: null },
    ...{ source: "manual", createdBy: "a", createdAt: "2026" },
  });
  // Open and created in 2026-01 unless a test says otherwise. Dates are strings here, and a later
  // one also sorts later as text.
  const flag = (ref: string, more: Partial<ScopeFlag> = {}): ScopeFlag => ({
    ...{ id: ref, scopeId: "s", kind: "card", ref, title: "T", builtAt: "", reason: "", exclusionId: null },
    ...{ partialItemId: null, state: "open", resolvedItemId: null, resolvedBy: null, resolvedAt: null },
    createdAt: "2026-01",
    ...more,
  });
  const found = { verdict: "in" as const, exclusionId: null, reason: "r", matchedAt: "2026" };
  // The id "gone" belongs to no item of the document. One card suggests it before a real item,
  // another suggests nothing else, and a third has a suggestion for an item that it is already
  // linked to.
  const suggestions: ScopeSuggestions = {
    suggested: { ...found, itemIds: ["gone", "item-000001"] },
    old: { ...found, itemIds: ["gone"] },
    dismissed: { dismissed: true, dismissedAt: "2026" },
    linked: { ...found, itemIds: ["item-000001"] },
  };
  // The card "out" has a link and two open flags, so it tests both the priority of badges and the
  // choice of the newest flag. The newer flag comes first in the list, so taking the last one
  // would fail.
  const state: ScopeState = {
    scope: savedScope("site", document()),
    links: [link("linked"), link("out"), link("lost", "gone")],
    flags: [
      flag("out"),
      flag("out", { partialItemId: "p", createdAt: "2025" }),
      flag("fine", { state: "dismissed" }),
    ],
    unassignedLinks: [],
  };

  it("shows the most important one for each card", () => {
    // An open flag wins over a link, and a link over a suggestion. The comparison is exact, so it
    // also proves that the cards old, dismissed, lost and fine get no badge.
    expect(cardScopeBadges(state, suggestions)).toEqual({
      out: { badge: "out", itemTitle: null },
      linked: { badge: "linked", itemTitle: "Shop" },
      suggested: { badge: "suggested", itemTitle: "Shop" },
    });
    expect(cardScopeBadges({ ...state, scope: null }, suggestions)).toEqual({});
  });

  it("returns a card's links, its newest flag and its suggestion", () => {
    const titles = { "item-000001": "Shop" };
    // The unknown item is removed from the suggestion, and the title of the real one is supplied
    // with it.
    expect(cardScopeOf(state, suggestions, "suggested")).toMatchObject({
      ...{ links: [], flag: null, itemTitles: titles },
      suggestion: { itemIds: ["item-000001"] },
    });
    expect(cardScopeOf(state, suggestions, "linked")).toMatchObject({ suggestion: null, itemTitles: titles });
    // The older flag has the partial item "p", so null identifies the newer one. A missing flag
    // would give undefined and fail too.
    expect(cardScopeOf(state, suggestions, "out").flag?.partialItemId).toBeNull();
  });
});

describe("scopeSummaryText", () => {
  // An item without a status counts as unfinished, so the empty default makes the late phase warn
  // about all of its items.
  const status = (items: Record<string, "complete"> = {}) => ({
    ...{ items, milestones: { m1: "behind" as const }, project: "behind" as const, today: "2026-05-01" },
  });

  it("lists phases, items, exclusions and what is late", () => {
    const doc = document({ exclusions: [{ id: "x-00000002", text: "Hosting", sourceRef: "§2" }] });
    expect(scopeSummaryText(doc, status())).toBe(`Project scope (agreed SOW). Keep work inside it.

Build · 2026-03-01 → 2026-04-01 · behind

000001 Shop — Sells things.

Exclusions (out of scope):
000002 Hosting

WARNING: Build was due 2026-04-01; not complete: Shop

If the task matches no scope item or matches an exclusion, tell the developer before writing code and name the closest item.`);
  });

  it("names at most ten unfinished items of a late phase", () => {
    // T0 is complete, which leaves 12 of 13 items. Ten are named, and 12 - 10 gives "+2 more".
    const items = Array.from({ length: 13 }, (_, index) => item({ id: `i${index}`, title: `T${index}` }));
    const text = scopeSummaryText(document({ items }), status({ i0: "complete" }));
    expect(text).toContain("not complete: T1, T2, T3, T4, T5, T6, T7, T8, T9, T10 +2 more\n");
  });

  it("leaves out as little as possible to stay within 8,000 characters", () => {
    // The items belong to m2, so the late phase m1 has nothing unfinished and adds no warning.
    // Titles are cut to 80, so 300 lines are far too long even without descriptions, and the
    // search for the number of hidden items has to run.
    const items = Array.from({ length: 300 }, (_, index) =>
      item({ id: `i${index}`, title: "x".repeat(99), milestoneId: "m2" }),
    );
    const text = scopeSummaryText(document({ items }), status());
    expect(text.length).toBeLessThanOrEqual(8_000);
    // One item line is shorter than 100 characters, so more unused room than this would mean that
    // another item could have been listed.
    expect(text.length).toBeGreaterThan(7_900);
    expect(text).toMatch(/\(2\d\d more items not listed\. Ask the developer for the full scope\.\)/);

    // Even bare ids take 8,890 characters plus 2,000 line breaks, so no shorter form fits and the
    // text has to be cut.
    const exclusions = Array.from({ length: 2_000 }, (_, id) => ({
      id: `x${id}`,
      text: "y",
      sourceRef: "§",
    }));
    const cut = scopeSummaryText(document({ items, exclusions }), status());
    // The cut reserves room for the closing sentence and the two line breaks before it, so the
    // result has exactly the maximum length and still ends with the instruction.
    expect(cut).toHaveLength(8_000);
    expect(cut).toMatch(/name the closest item\.$/);
  });
});
