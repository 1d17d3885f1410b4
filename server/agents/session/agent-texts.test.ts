/*
 * Checks when `addReminder` puts the reminder of lost earlier work before a new agent's prompt.
 * Each row overrides only what matters to its case, on top of defaults where the conversation is
 * gone and nobody has worked on the card.
 */
import { expect, it } from "vitest";
import type { AgentRequest } from "./agent-request.js";
import { addReminder } from "./agent-texts.js";
import type { EarlierWork } from "./earlier-work.js";

/**
 * Must match the text in agent-texts.ts exactly, because `addReminder` recognizes an owed reminder
 * by how the text starts.
 */
const REMINDER =
  "This task was begun before, and that conversation is gone. Look first at what is there already (git status, git log), " +
  "and go on from there. Ask before you repeat anything that reaches other people.";

it.each<[string, Partial<EarlierWork["known"]>, Partial<EarlierWork>, Partial<AgentRequest>, boolean]>([
  ["worked on it, and keeps no conversation", { isTurnOpen: true }, {}, {}, true],
  ["was interrupted before it could read this itself", {}, { owed: [`${REMINDER}\n\nDo it.`] }, {}, true],
  ["never worked on it", {}, {}, {}, false],
  ["completed it", { isTurnOpen: true, isCompleted: true }, {}, {}, false],
  [
    "left a conversation that somebody wants to leave",
    { isTurnOpen: true, conversation: "here" },
    {},
    {},
    false,
  ],
  [
    "made a design that a client has commented on",
    { isTurnOpen: true },
    {},
    { revision: { threadIds: [] } },
    false,
  ],
])(
  "decides whether to remind a new agent of earlier work, if the last agent %s",
  (_, known, earlier, request, isTold) => {
    // With `record` null, only an open turn or an owed reminder can show that an agent has worked.
    // `known` comes after the spread, so that a row's partial values are completed by the
    // defaults.
    const before: EarlierWork = {
      record: null,
      folder: "/card",
      conversation: null,
      owed: [],
      ...earlier,
      known: {
        conversation: "gone",
        hasMoved: false,
        isCompleted: false,
        isPromptChanged: false,
        isPromptOwed: false,
        isOwed: false,
        isTurnOpen: false,
        ...known,
      },
    };
    const wanted: AgentRequest = { slug: "shop", cardId: "a1b2c", kind: "start", ...request };
    const course = { isNew: true, says: "prompt" } as const;
    // Without a site, the reminder can only come from the lost conversation. Two prompts show that
    // only the last one changes.
    const [command, prompt] = addReminder(wanted, before, course, {
      site: null,
      prompts: ["/plan", "Do it."],
    });
    expect(command).toBe("/plan");
    expect(prompt).toBe(isTold ? `${REMINDER}\n\nDo it.` : "Do it.");
  },
);
