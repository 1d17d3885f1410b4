import { expect, it } from "vitest";
import { isTurnOpen } from "./open-turn.js";

it.each<[string, Parameters<typeof isTurnOpen>[0], boolean]>([
  ["was paused in the middle", { state: "paused", isMarked: true, turn: "open" }, true],
  ["was paused when it was through", { state: "paused", isMarked: true, turn: "over" }, false],
  ["was never told anything", { state: "paused", isMarked: true }, false],
  // That also means through, with cards that stay in progress then: such an agent can still be there.
  ["was paused by an earlier version", { state: "paused" }, false],
  ["was left at work by an earlier version", { state: "running" }, true],
  ["was through in an earlier version", { state: "review" }, false],
])("the turn of an agent that %s is open, or not", (_, session, isOpen) => {
  expect(isTurnOpen(session)).toBe(isOpen);
});
