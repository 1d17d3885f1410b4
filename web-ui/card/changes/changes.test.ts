import { expect, it } from "vitest";
import { commitAge, pullRequestAge } from "./ages.js";
import { shortMessage } from "./commit-list.js";
import { widthAfterMove } from "./panel-width.js";

const NOW = Date.parse("2026-03-10T12:00:00Z");
const before = (seconds: number) => new Date(NOW - seconds * 1000).toISOString();
const HOUR = 3600;

it.each([
  [30, "0m ago", "30s ago"],
  [90, "1m ago", "2m ago"],
  [23.9 * HOUR, "23h ago", "24h ago"],
  [47 * HOUR, "1d ago", "47h ago"],
  [48 * HOUR, "2d ago", "2d ago"],
])("formats the age of something that is %d s old", (seconds, commit, pullRequest) => {
  expect(commitAge(before(seconds), NOW)).toBe(commit);
  expect(pullRequestAge(before(seconds), NOW)).toBe(pullRequest);
});

it("returns no text for an invalid time", () => {
  expect([commitAge("", NOW), pullRequestAge("soon", NOW)]).toEqual(["", ""]);
});

it.each([
  ["x".repeat(60), "x".repeat(60)],
  ["x".repeat(61), `${"x".repeat(60)}...`],
])("shortens long messages", (message, shown) => {
  expect(shortMessage(message)).toBe(shown);
});

it.each([
  [400, -100, 1, 500],
  [400, -100, 1.25, 480],
  [400, 900, 1, 250],
  [400, -900, 1, 800],
])("resizes a panel of %i px when the pointer moves by %i px", (start, moved, scale, width) => {
  expect(widthAfterMove(start, moved, scale)).toBe(width);
});
