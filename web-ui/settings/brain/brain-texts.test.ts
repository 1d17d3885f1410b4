/*
 * Checks the wording that the brain log, the load reports and the removal dialogs show. Most cases
 * pass small hand-made records straight to the text functions and compare whole sentences, so a
 * changed word in a label fails here. The cases also cover missing titles, reasons without a known
 * label and counts that must be merged. No case depends on another.
 */
import { describe, expect, it } from "vitest";
import { failureTexts } from "./client-brains/failure-texts.js";
import { groupSkipped, refusalReasonText, safeSourceUrl } from "./labels.js";
import { eventDetailText, eventLinks, eventTitleLine, type LogFact } from "./log/event-texts.js";
import { isEraseWord, removalLine, removalResultText, sourceSentence } from "./log/removal-texts.js";
import { scopeName } from "./scopes.js";

/**
 * `more` replaces whole fields: a case that passes `detail` gets just that object. The default ids
 * differ, "m" for the entry and "o" for its match, so that the link test can tell them apart.
 */
const fact = (action: string, more: Partial<LogFact> = {}): LogFact => ({
  ...{ id: "e", action, title: "T", text: "x", detail: {}, memoryId: "m", matchId: "o", backfilled: false },
  ...more,
});
/**
 * Knows no projects or client brains, so the "moved" case expects the bare slug "shop" back, while
 * "*org" still gets its name.
 */
const nameOf = (slug: string | null) => scopeName({ projects: [], clientBrains: [] }, slug);

describe("an event in the brain log", () => {
  it.each([
    [fact("refused", { title: null }), "The title was not sent to the brain", "A quality check refused it."],
    [fact("blocked", { title: null }), null, "An admin removed this fact from the brain."],
    [
      fact("blocked", { title: null, detail: { reason: "source" } }),
      null,
      "An admin blocked this email or document.",
    ],
    [fact("edited", { detail: { fields: ["body"] } }), "T", "Changed the text."],
    [
      fact("edited", { detail: { fields: ["body", "title"] } }),
      "Old title: T",
      "Changed the title and the text.",
    ],
    [fact("moved", { detail: { from: "shop", to: "*org" } }), "T", "From shop to Organization-wide."],
    [
      fact("added", { detail: { quoteRemoved: true } }),
      "T",
      "Its quote came from a blocked email or document and was left out.",
    ],
    [fact("archived", { title: null, detail: { notRecorded: ["title"] } }), "Title not recorded", null],
  ])("%# has a title line and a sentence", (event, title, text) => {
    expect([eventTitleLine(event), eventDetailText(event, nameOf)]).toEqual([title, text]);
  });

  it("links only to other entries", () => {
    // The second argument equals the event's own `memoryId`, so a link to "m" is left out and just
    // the match "o" remains.
    expect(eventLinks(fact("replaced"), "m")).toEqual([{ id: "o", label: "See the old entry" }]);
    expect(eventLinks(fact("erased", { matchId: null }), null)).toEqual([]);
  });
});

it("reports only once each reason why a run couldn't read everything", () => {
  const failed = (item: string, reason: string) => ({ item, reason });
  // Nine failures become four sentences. Gmail and Drive share one, and the three 404 items are
  // counted together, although one has the "failed-permanent:" prefix. That count comes last, even
  // after the brain failure.
  expect(
    failureTexts({
      failed: [
        ...["gmail", "drive"].map((source) => failed(source, "not-connected")),
        failed("gemini", "http-403"),
        ...["drive:a", "drive:b"].map((item) => failed(item, "http-404")),
        failed("gmail:c", "failed-permanent:http-404"),
        failed("brain", "no-answer"),
      ],
    }),
  ).toEqual([
    "Gmail is not connected. Connect it in Settings → Connections → Integrations.",
    "Gemini notes could not be searched: Google answered with 403.",
    "The brain did not answer, so this run stopped. It runs again at its next time.",
    "3 emails or documents could not be read: Google answered with 404.",
  ]);
});

it("groups what a run has skipped by the text of the reason", () => {
  const item = (reason: string, title: string) => ({ status: `skipped:${reason}`, title });
  // "constructor" is a property that every plain object inherits, so a careless label lookup would
  // find a function. Both reasons must end up in the same fallback group.
  expect(groupSkipped([item("x", ""), item("constructor", "B")], { bulk: 9 })).toEqual([
    { why: "another reason", count: 2, titles: ["No title", "B"] },
  ]);
  // Without listed items, the counts alone make the groups. With items, as above, `bulk: 9` adds
  // none.
  expect(groupSkipped([], { bulk: 3, blocked: 2 }).map(({ count }) => count)).toEqual([3, 2]);
  expect(refusalReasonText("constructor")).toBe("A quality check refused it.");
  expect(["http://a", "https://a", 7].map(safeSourceUrl)).toEqual([null, "https://a", null]);
});

describe("a removal", () => {
  it.each([
    [false, 1, 0, "Removed. Copies of it are blocked."],
    [true, 1, 1, "The text is erased. Nothing was blocked, so the same fact can return."],
    [
      true,
      3,
      1,
      "The text of 3 entries is erased. 1 of them had no email or document to block, so the same facts can return.",
    ],
  ])("(erased: %s, %i entries, %i can return) is reported", (isErased, count, canReturn, text) => {
    expect(removalResultText(isErased, count, canReturn)).toBe(text);
  });

  it('requires the word "erase", and says what isn\'t known', () => {
    // Spaces around the word and capitals are accepted, but further words are not.
    expect([" Erase ", "erase it"].map(isEraseWord)).toEqual([true, false]);
    expect(removalLine({ removed: null })).toBe("Removed, time and name not recorded");
    expect(sourceSentence(3, 1)).toMatch(/1 of the 3 entries has none/);
  });
});
