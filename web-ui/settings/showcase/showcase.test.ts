/*
 * Checks the functions that prepare showcase settings, client names and result texts, by plain
 * values without rendering or a server.
 */
import { expect, it } from "vitest";
import { changedNames } from "./client-names.js";
import { resyncText } from "./resync-text.js";
import { showcaseAddress, showcaseOf } from "./showcase-record.js";

it("replaces an empty name by the default, and keeps fields that it doesn't show", () => {
  // The blank project and the empty title are replaced, the missing crossMachineSync comes from
  // the defaults, and publicUrl passes through.
  const stored = { enabled: true, pagesProject: " ", title: "", publicUrl: "https://g.test" };
  expect(showcaseOf(stored)).toEqual({
    ...{ enabled: true, pagesProject: "designs", title: "Preview Showcase", crossMachineSync: false },
    publicUrl: "https://g.test",
  });
});

// The record's own address wins over the one for designs; with neither, the result is null.
it.each([
  [{ publicUrl: "https://g.test" }, "https://d.test", "https://g.test"],
  [{}, "https://d.test", "https://d.test"],
  [{ pagesProject: "ours" }, undefined, null],
])("returns the address of the gallery for %j, with designs at %j", (stored, designsUrl, address) => {
  expect(showcaseAddress(showcaseOf(stored), designsUrl)).toBe(address);
});

it("sends only client names that were changed, and no empty ones", () => {
  const began = { acme: "acme", "acme-old": "Acme", zebra: "zebra" };
  // After trimming, acme differs from its start, acme-old equals "Acme" again and zebra is empty,
  // so one name is left.
  const typed = { acme: " Acme ", "acme-old": "Acme ", zebra: " " };
  expect(changedNames(typed, began)).toEqual({ acme: "Acme" });
});

// One copied design makes the result whole in spite of a skipped one. A skipped one with nothing
// copied doesn't.
it.each([
  [0, [], "Resynced 0 designs from Pages.", true],
  [1, [{ copied: true }, { copied: false }], "Resynced 1 design from Pages (1 skipped/failed).", true],
  [0, [{ copied: false }], "Resynced 0 designs from Pages (1 skipped/failed).", false],
])("reports that %i designs were copied back", (copied, results, text, isWhole) => {
  expect(resyncText(copied, results)).toEqual({ text, isWhole });
});
