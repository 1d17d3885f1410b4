import { expect, it } from "vitest";
import { isCloudEnabled } from "./cloud-enabled.js";
import { groupReviewItemsByProject, reviewItemMeta } from "./review-items.js";
import { escapeInvisibleChars } from "./visible-text.js";

it.each([
  ["a bell and a lone return", "a\u0007b\rc", "a\\u0007b\\u000Dc"],
  ["a direction override", "\u202Egnp.exe", "\\u202Egnp.exe"],
  ["lines and tabs as they are", "a\r\nb\tc\n", "a\nb\tc\n"],
  ["letters of any language", "naïve 日本 🦊", "naïve 日本 🦊"],
])("shows %s", (_, text, visible) => expect(escapeInvisibleChars(text)).toBe(visible));

it("needs a switch, an address and a token for the team cloud", () => {
  const cloud = { enabled: true, workersUrl: "https://cloud.test" };
  const mintedTokens = { brain: true };
  expect(isCloudEnabled({ cloud, mintedTokens })).toBe(true);
  const lacking = [
    undefined,
    { cloud },
    { cloud: { ...cloud, enabled: false }, mintedTokens },
    { cloud: { ...cloud, workersUrl: " " }, mintedTokens },
  ];
  expect(lacking.filter(isCloudEnabled)).toEqual([]);
});

it("groups submissions by project, with the newest first", () => {
  const item = (createdAt: number, project: string | null) => ({ createdAt, project, source: "claude" });
  const groups = groupReviewItemsByProject([item(1, "a"), item(3, null), item(2, "b"), item(4, "a")]);
  expect(groups.map(({ label, items }) => [label, items.map(({ createdAt }) => createdAt)])).toEqual([
    ["a", [4, 1]],
    ["Organization-wide", [3]],
    ["b", [2]],
  ]);
  expect(reviewItemMeta(item(1, null), "3/4/2026")).toBe("From Claude · 3/4/2026");
  expect(reviewItemMeta({ ...item(1, null), source: "mailbot", author: "Ada" }, "today")).toBe(
    "From mailbot · Ada · today",
  );
});
