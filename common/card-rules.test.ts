/*
 * Checks the small rules around a card's notes and its project's switches. Notes are free text
 * that may begin with a JSON object and end with entries by an agent, so most cases mix these and
 * check that no part is lost or misread.
 */
import { expect, it } from "vitest";
import { appendCardNote } from "./card-note.js";
import { cardDesignLink, cardExampleUploadId } from "./design-link.js";
import { withAddedNotes } from "./note-additions.js";
import { teamworkFlags } from "./teamwork-flags.js";

it.each([
  [undefined, "**Claude, 2026-03-01 09:05:** Done"],
  [" \n", "**Claude, 2026-03-01 09:05:** Done"],
  ["Earlier\n\n", "Earlier\n\n**Claude, 2026-03-01 09:05:** Done"],
])("adds an entry to the notes %j", (notes, expected) => {
  // Months count from 0, so 2 is March. The date is built and printed in local time, so the result
  // is the same in every time zone.
  expect(appendCardNote(notes, " Done\n", new Date(2026, 2, 1, 9, 5))).toBe(expected);
});

// Each row gives the text as the edit began, the text stored since, and the result of saving
// "New". Only an entry appended to the original text is carried over, whatever blanks ended it.
it.each([
  ["an entry behind the text", "Text", "Text\n\n**Claude:** Done", "New\n\n**Claude:** Done"],
  ["an entry behind trimmed blanks", "Text \n\n", "Text\n\n**Claude:** Done", "New\n\n**Claude:** Done"],
  ["the first entry", "", "**Claude:** Done", "New\n\n**Claude:** Done"],
  ["nothing when nothing was added", "Text", "Text\n", "New"],
  ["nothing of another text", "Text", "Other\n\n**Claude:** Done", "New"],
  ["nothing that was typed on", "Text", "Text and more", "New"],
  ["nothing that the edit holds already", "", "Ne", "New"],
])("keeps %s when notes are saved that were edited in the meantime", (_, original, stored, saved) => {
  expect(withAddedNotes("New", original, stored)).toBe(saved);
});

// A card id that isn't a string makes the link invalid, while a version of the wrong type only
// becomes 0. Text after the JSON object doesn't disturb the reading.
it.each([
  [undefined, null],
  ["Plain notes", null],
  ['{"designLink": {"designCardId": 1}}', null],
  ['{"designLink": {"designCardId": "ab123", "version": "2"}}', { designCardId: "ab123", version: 0 }],
  [
    '{"designLink":\n{"designCardId": "ab123", "version": 2}}\n \n**Claude:** Done',
    { designCardId: "ab123", version: 2 },
  ],
])("reads the design link of the notes %j", (notes, expected) => {
  expect(cardDesignLink({ notes })).toEqual(expected);
});

// The id in the notes is trimmed, and the card's own field wins over it.
it.each([
  [{ notes: "Plain notes" }, null],
  [{ notes: '{"dnaExampleUploadId": " u1 "}' }, "u1"],
  [{ notes: '{"dnaExampleUploadId": "u1"}', dnaExampleUploadId: "u2" }, "u2"],
])("finds the example upload of %j", (card, id) => {
  expect(cardExampleUploadId(card)).toBe(id);
});

it("enables all features of Teamwork that aren't switched off", () => {
  // Leaves out the other switches on purpose, because a missing one must count as on.
  const project = { teamworkProjectId: 7, teamworkStageSyncEnabled: false };
  const all = { assignees: true, timeLogging: true, stageSync: false, autoCreateTasks: true };
  expect(teamworkFlags(project)).toEqual({ enabled: true, ...all });
  // The main switch overrides all others, even with a project id present.
  expect(Object.values(teamworkFlags({ ...project, teamworkEnabled: false }))).not.toContain(true);
});
