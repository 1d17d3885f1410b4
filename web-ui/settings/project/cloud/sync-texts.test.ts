/*
 * Pins the exact wording and tone of the sync notices, and the rounding of an upload's age.
 */
import { expect, it } from "vitest";
import { boardSyncNotice, brainSyncNotice, uploadAge } from "./sync-texts.js";

const nothing = { pulled: [], pushed: [], merged: [], conflicts: [], errors: [] };

// Conflicts alone keep the tone "info", and only errors change it. "a.md: HTTP 500." must end with
// a single period although the notice adds its own, and three errors are shown as the first "and 2
// more".
it.each([
  [nothing, "info", "Brain files already in sync."],
  [{ ...nothing, pulled: ["a"], conflicts: ["b", "c"] }, "info", "Brain sync done — pulled 1, 2 conflicts."],
  [{ ...nothing, errors: ["a.md: HTTP 500."] }, "error", "Brain sync failed: a.md: HTTP 500."],
  [
    { ...nothing, pushed: ["a"], errors: ["b", "c", "d"] },
    "error",
    "Brain sync failed: b, and 2 more. Otherwise: pushed 1.",
  ],
])("reports everything about the sync of memory files %j", (result, tone, text) => {
  expect(brainSyncNotice(result)).toEqual({ tone, text });
});

// In the failing case three cards were created, yet the text must not mention them.
it.each([
  [{ cardsCreated: 1, cardsAlreadyThere: 0, failures: [] }, "info", "Synced 1 card (0 already there)."],
  [{ cardsCreated: 0, cardsAlreadyThere: 2, failures: [] }, "info", "Synced 0 cards (2 already there)."],
  [
    { cardsCreated: 3, cardsAlreadyThere: 0, failures: ["c1: HTTP 500", "c2: HTTP 500"] },
    "error",
    "Sync failed: c1: HTTP 500, and 1 more.",
  ],
])("reports any failure in the sync of a board %j", (result, tone, text) => {
  expect(boardSyncNotice(result)).toEqual({ tone, text });
});

const MINUTE = 60_000;
// 90 minutes are 1.5 hours, which rounds up to 2. One millisecond less than a minute is still
// "just now".
it.each([
  [MINUTE - 1, "just now"],
  [90 * MINUTE, "2h ago"],
  [59 * MINUTE, "59m ago"],
  [3 * 24 * 60 * MINUTE, "3d ago"],
])("an upload %i ms ago was %s", (age, text) => {
  // Both times are passed in, so the result doesn't depend on the clock.
  expect(uploadAge(1e12, 1e12 + age)).toBe(text);
});
