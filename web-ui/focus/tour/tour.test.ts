/*
 * Tests the tour's logic without rendering it: the order of the steps, the gates, and the
 * positions of the card and the highlighted area.
 */
import { describe, expect, it } from "vitest";
import { placeTourCard, spotlightOf } from "./place-tour-card.js";
import {
  isGateOpen,
  nextState,
  stepOf,
  summaryStart,
  type TouredSession,
  type TourState,
  tourStart,
} from "./tour-state.js";
import { stepsOf } from "./tour-steps.js";

/**
 * By default, a Claude session without a name or folder, so that the "named" and "folder" gates
 * are closed until a test fills these fields.
 */
const session = (fields: Partial<TouredSession> = {}): TouredSession => ({
  id: "s",
  name: "",
  runtime: "claude",
  workingProjectDir: "",
  running: false,
  ...fields,
});

it("goes from the setup to a choice, and from there to either end", () => {
  // Collects the given state and all that follow, until `nextState` returns null.
  const walk = (from: TourState | null): TourState[] => (from ? [from, ...walk(nextState(from))] : []);
  const setup = walk(tourStart);
  const choice = setup.at(-1);
  expect(choice && stepOf(choice)?.isDecision).toBe(true);
  // Imitates a spawn: the phase changes at index 7, so the walk starts at 8 and doesn't repeat the
  // setup.
  const live = walk(choice ? nextState({ ...choice, phase: "live", isSpawning: true }) : null);
  expect(live.map((state) => stepOf(state)?.title)).toEqual([
    "Saved Prompts",
    "Prepare a prompt",
    "Notes",
    "You're all set",
  ]);
  expect(walk(summaryStart).map((state) => stepOf(state)?.title)).toEqual([
    "Saved Prompts and Notes",
    "Side chats — and you're set",
  ]);
  expect([stepsOf("setup").length, stepsOf("live").length, stepsOf("summary").length]).toEqual([8, 12, 10]);
});

it.each([
  ["created", null, false],
  ["created", session(), true],
  ["named", session({ name: " " }), false],
  ["named", session({ name: "a" }), true],
  ["folder", null, false],
  ["folder", session({ workingProjectDir: " " }), false],
  ["folder", session({ runtime: "local" }), true],
  ["folder", session({ workingProjectDir: "/a" }), true],
  ["click", session({ name: "a", workingProjectDir: "/a" }), false],
  [undefined, session({ name: "a" }), false],
] as const)("checks a step that waits for %s, with %o: %s", (gate, active, isOpen) => {
  // The counts are equal, so "created" can only open through the session's id here.
  const facts = { active, sessionId: active?.id ?? null, count: 3, countBefore: 3 };
  expect(isGateOpen(gate, facts)).toBe(isOpen);
});

describe("the tour's card", () => {
  const view = { width: 1000, height: 800 };
  const card = { width: 320, height: 200 };
  const box = (left: number, top: number, width: number, height: number) => ({ left, top, width, height });

  // The limits follow from the sizes: the lowest top is 800 - 200 - 8 = 592. Right of the first
  // box is 10 + 100 + 12 = 122, and left of the box at 700 is 700 - 12 - 320 = 368.
  it.each([
    ["in the middle without an element", null, { top: 300, left: 340 }],
    ["right of it", box(10, 50, 100, 30), { top: 50, left: 122 }],
    ["inside the window", box(10, 780, 100, 15), { top: 592, left: 122 }],
    ["left of it", box(700, 2, 290, 30), { top: 8, left: 368 }],
    ["under it", box(200, 100, 700, 50), { top: 162, left: 200 }],
    ["over it at the window's end", box(200, 700, 700, 50), { top: 488, left: 200 }],
    ["over a part of what fills the window", box(0, 0, 1000, 800), { top: 592, left: 8 }],
  ])("is placed %s", (_, anchor, expected) => {
    expect(placeTourCard(anchor, view, card)).toEqual(expected);
  });

  it("leaves a margin around the element, but not beyond the window", () => {
    // The left edge, 2 - 6, is cut to 0, so the width is 108 instead of 112.
    expect(spotlightOf(box(2, 100, 100, 30), view)).toEqual(box(0, 94, 108, 42));
    // Cut at the right and the bottom: 1000 - 894 = 106 and 800 - 784 = 16.
    expect(spotlightOf(box(900, 790, 200, 30), view)).toEqual(box(894, 784, 106, 16));
  });
});
