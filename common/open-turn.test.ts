import { expect, it } from "vitest";
import { isTurnOpen } from "./open-turn.js";

it.each<[string, Parameters<typeof isTurnOpen>[0], boolean]>([
  ["was paused in the middle", { state: "paused", isMarked: true, turn: "open" }, true],
  ["was paused when it was through", { state: "paused", isMarked: true, turn: "over" }, false],
  ["was never told anything", { state: "paused", isMarked: true }, false],
  // Earlier versions also paused agents that had finished, if their cards stayed in progress.
  ["was paused by an earlier version", { state: "paused" }, false],
  ["an earlier version left working", { state: "running" }, true],
  ["had finished in an earlier version", { state: "review" }, false],
])("checks whether the turn of an agent that %s is open", (_, session, isOpen) => {
  expect(isTurnOpen(session)).toBe(isOpen);
});
