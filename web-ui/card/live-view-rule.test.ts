/*
 * Checks isLiveView against a table of sessions and columns, where null means that the card has no
 * session and undefined that it isn't known yet.
 */
import { expect, it } from "vitest";
import { isLiveView } from "./live-view-rule.js";

const running = { state: "running", alive: true };
/**
 * A record can still say "running" after its agent is gone. Then `alive` fails the first check,
 * and the Backlog column decides.
 */
const ended = { state: "running", alive: false };
const paused = { state: "paused", alive: false };
const idle = { state: "idle", alive: false };

it.each([
  ["a running agent", running, "backlog", true],
  ["an agent that is gone", ended, "backlog", false],
  ["a paused card in Backlog", paused, "backlog", false],
  ["a paused card in Review", paused, "review", true],
  ["a paused card in a column of the user's", paused, "qa", true],
  ["an idle session", idle, "review", false],
  ["a new card in a column of the user's", null, "qa", false],
  ["a card in progress that never ran", null, "in-progress", false],
  ["a card in progress whose session is not known yet", undefined, "in-progress", true],
  ["the column's older name", undefined, "in_progress", true],
  ["a finished card", paused, "done", false],
  ["a card of which nothing is known yet", undefined, undefined, true],
])("chooses between terminal and fields for %s", (_, session, columnId, isLive) => {
  expect(isLiveView(session, columnId)).toBe(isLive);
});
