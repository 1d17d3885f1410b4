import { expect, it } from "vitest";
import { dayText } from "../../dates.js";
import { historyAge, shortPrompt } from "./history-texts.js";

const now = Date.parse("2030-03-20T12:00:00Z");
const HOUR_MS = 3_600_000;

it.each([
  ["just now", 59_000],
  ["1h ago", 61 * 60_000],
  ["6d ago", (7 * 24 - 1) * HOUR_MS],
  [dayText("2030-03-13T12:00:00Z"), 7 * 24 * HOUR_MS],
])("historyAge returns %s", (text, ageMs) => {
  expect(historyAge(new Date(now - ageMs).toISOString(), now)).toBe(text);
});

it("shortPrompt truncates after 200 characters", () => {
  expect(shortPrompt("x".repeat(200))).toBe("x".repeat(200));
  expect(shortPrompt("x".repeat(201))).toBe(`${"x".repeat(200)}...`);
});
