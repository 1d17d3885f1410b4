/*
 * Checks which plan follows from which facts about a card. Each case changes only what it is
 * about; the rest describes a stopped agent whose conversation is stored elsewhere.
 */
import { expect, it } from "vitest";
import type { ListedCard } from "../../server/api/board/card-view.js";
import { planClaudeSession } from "./plan.js";

const card: ListedCard = {
  ...{ id: "a", title: "", columnId: "review", prompt: "", isolation: "direct", baseRef: "main" },
  ...{ autoReview: true, tags: [], createdAt: "", updatedAt: "" },
};
const note = "This card's conversation is not on this machine, so a fresh session starts.";

it.each([
  ["no card", { card: null }, { kind: "create" }],
  ["a living agent", { isTmuxAlive: true }, { kind: "attach", card }],
  ["a conversation on this machine", { hasTranscript: true }, { kind: "resume", card }],
  ["a conversation elsewhere", {}, { kind: "start", card, note }],
  ["a card that never ran", { conversation: null }, { kind: "start", card }],
])("plans for %s", (_, facts, plan) => {
  // Left unchanged, these facts lead to a start with the note.
  const usual = { card, isTmuxAlive: false, conversation: "id", hasTranscript: false };
  // Compares whole plans, so a note for a card that never ran would fail.
  expect(planClaudeSession({ ...usual, ...facts })).toEqual(plan);
});
