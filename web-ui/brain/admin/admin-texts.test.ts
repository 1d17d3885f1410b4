/*
 * Checks the texts that admins read about audit events and about a provider's spend. Both
 * functions are called directly with plain records, including incomplete ones, and the tests pin
 * down what is shown if details are absent or unreadable.
 */
import { describe, expect, it } from "vitest";
import { auditDetailText } from "./audit-texts.js";
import { spendTile } from "./spend-tile.js";

// A missing branch becomes "?", an empty model is left out, and a null detail gives an empty text.
it.each([
  ["push", { ok: false }, "?, failed"],
  ["push", { branch: "a", remote: "origin", repo: "shop" }, "a to origin (shop)"],
  ["merge", { pr: 12, method: "squash", branch: "feature", repo: "shop" }, "PR #12, squash (feature)"],
  ["merge", { branch: "a", into: "main", repo: "shop" }, "a into main (shop)"],
  ["assistant-approve", { action: "deploy", model: "" }, "deploy"],
  ["push", null, ""],
])("describes a %s event with %j", (kind, detail, text) => {
  expect(auditDetailText(kind, detail)).toBe(text);
});

describe("spendTile", () => {
  const now = Date.parse("2026-03-04T12:00:00Z");
  // The row was fetched 36 hours before the fixed `now`. That is 1.5 days, and the expected "1 day
  // ago" shows that ages are rounded down. A later row gives the time as an ISO string instead of
  // a number.
  const row = { provider: "anthropic", period: "2026-02", amount_usd: 12, fetched_at: now - 36 * 3_600_000 };
  it.each([
    [undefined, null, /^Never fetched\./],
    [{ ...row, stale: true }, "$12.00", /fetched 1 day ago\./],
    [{ ...row, stale: true, fetched_at: new Date(now).toISOString() }, "$12.00", /fetched 0 days ago\./],
    [
      { ...row, detail: '{"source":"manual","invoiced_at":"2026-02-01"}' },
      "$12.00",
      /^Entered by hand for 2026-02/,
    ],
    [{ ...row, detail: '{"invoiced_at":"2026-02-01T09"}' }, "$12.00", /invoiced 2026-02-01\./],
    [{ ...row, detail: "no" }, "$12.00", /^Billed for 2026-02\./],
  ])("describes the row %j", (given, value, hint) => {
    expect(spendTile(given, now, "anthropic")).toMatchObject({
      ...{ label: "Anthropic spend", value },
      hint: expect.stringMatching(hint),
    });
  });

  it("says whether missing rows are still loading or could not be read", () => {
    // The read state is passed with no row, where it replaces the "Never fetched." hint.
    const hints = (["pending", "error"] as const).map((read) => spendTile(undefined, now, "x", read).hint);
    expect(hints).toEqual(["Loading.", "Could not be read."]);
  });
});
