/*
 * Edits the notes of a focus session and the items of its checklists, directly in the session
 * object that the caller passes in. Nothing is saved here, so storing the changed session is up to
 * the caller. Item edits first go through `findChecklist`, which keeps items out of notes of
 * another kind.
 */
import { randomUUID } from "node:crypto";
import {
  type FocusChecklistItem,
  type FocusNote,
  type FocusSession,
  MAX_CHECKLIST_ITEMS,
  MAX_NOTES,
} from "../../../common/records/focus-session.js";
import { findMember, removeMember } from "./find-member.js";

export interface NewNote {
  title: string;
  text?: string;
  kind?: FocusNote["kind"];
}

export function addNote(session: FocusSession, { title, text = "", kind = "text" }: NewNote, now: string) {
  // Checked before the push, so a refused note leaves the session as it was.
  if (session.notes.length >= MAX_NOTES) throw new Error(`Notes are full (${MAX_NOTES} max)`);
  session.notes.push({ id: randomUUID(), title, kind, text, items: [], createdAt: now });
}

export function updateNote(
  session: FocusSession,
  noteId: string,
  change: Partial<Pick<FocusNote, "title" | "text">>,
): void {
  const note = findMember(session.notes, noteId, "Note");
  // Only a missing field keeps its old value. An empty string is a real change, so a text can be
  // cleared.
  note.title = change.title ?? note.title;
  note.text = change.text ?? note.text;
}

export function addChecklistItem(session: FocusSession, noteId: string, text: string, now: string): void {
  const { items } = findChecklist(session, noteId);
  if (items.length >= MAX_CHECKLIST_ITEMS) throw new Error(`Checklist is full (${MAX_CHECKLIST_ITEMS} max)`);
  items.push({ id: randomUUID(), text, done: false, createdAt: now });
}

export function updateChecklistItem(
  session: FocusSession,
  noteId: string,
  itemId: string,
  change: Partial<Pick<FocusChecklistItem, "text" | "done">>,
): void {
  const item = findMember(findChecklist(session, noteId).items, itemId, "Checklist item");
  item.text = change.text ?? item.text;
  // With `||` instead of `??`, a change to false would be lost and an item could never be
  // unticked.
  item.done = change.done ?? item.done;
}

export function deleteChecklistItem(session: FocusSession, noteId: string, itemId: string): void {
  removeMember(findChecklist(session, noteId).items, itemId);
}

/**
 * Callers change the `items` of the result in place, so this has to return the session's own note,
 * not a copy.
 */
export function findChecklist(session: FocusSession, noteId: string): FocusNote {
  const note = findMember(session.notes, noteId, "Note");
  if (note.kind !== "checklist") throw new Error("This note is not a checklist");
  return note;
}
