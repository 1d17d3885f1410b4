/*
 * Checks the transitions of the screen state, which take a state and return a new one, so no
 * rendering is needed. Most start from an open session with the projects on the left, which shows
 * what a transition replaces and what it leaves alone.
 */
import { expect, it } from "vitest";
import type { CoworkItem } from "../../shell/cowork/cowork-items.js";
import {
  areWorkflowsOpen,
  closeDialog,
  firstState,
  openItem,
  openSession,
  openWorkflow,
} from "./screen-state.js";

const item = (id: string, type: string, links?: CoworkItem["links"]): CoworkItem => ({
  ...{ id, type, links, title: id, input: null, status: "ready", createdAt: "", updatedAt: "" },
});
const linked = { boardCardId: "c", boardProjectSlug: "cowork" };
const session = { itemId: "s", isSession: true };
/**
 * `openSession` switches to the main view, so the projects are set afterwards. Each case below
 * then also proves that opening an item leaves the projects.
 */
const at = { ...openSession(firstState, "s"), leftView: "projects" as const };

// A linked card wins over the type. A type without a view keeps the session, and "constructor"
// must not be found as an inherited property.
it.each([
  ["a linked design", item("a", "dna", linked), { itemId: "a", isSession: true }, null],
  ["an old chat", item("a", "chat"), { itemId: "a", isSession: false }, null],
  ["a result", item("a", "security"), session, { kind: "item", itemId: "a" }],
  ["a request that has no screen", item("a", "dev"), session, null],
  ["a type that is no type", item("a", "constructor"), session, null],
])("opens %s where it belongs", (_, opened, page, dialog) => {
  expect(openItem(at, opened)).toMatchObject({ leftView: "main", page, dialog });
});

it("shows the start page behind a workflow, and keeps an old chat behind a result", () => {
  expect(closeDialog(openWorkflow(at, "marketing"))).toMatchObject({ page: null, dialog: null });
  const chat = openItem(firstState, item("a", "chat"));
  // An old chat is a page and not a session, so closing the dialog in front leaves it open.
  expect(closeDialog(openItem(chat, item("b", "marketing"))).page?.itemId).toBe("a");
});

it.each([
  [null, false, true],
  [null, true, false],
  ["open", true, true],
  ["closed", false, false],
])(
  "decides whether the workflows are open, for the choice %s and something else open: %s",
  (choice, isOpen, expected) => {
    expect(areWorkflowsOpen(choice, isOpen)).toBe(expected);
  },
);
