/*
 * Keeps a project's notes, with the limits on their number and length. Texts are checked before
 * the file is touched, and every change goes through `noteList.change`, whose callback gets the
 * current list and returns the next one. What depends on other notes, such as the limit or a
 * merge, is therefore decided inside the callback.
 */
import { randomUUID } from "node:crypto";
import { mergeEdits } from "../../lib/edits/merge-edits.js";
import { RpcError } from "../../lib/rpc-error.js";
import { UNCHANGED } from "../../store/json-file.js";
import { noteList, type ScratchNote } from "./scratch-files.js";
import { assertScratchText } from "./scratch-text.js";

const MAX_NOTES = 500;
const MAX_NOTE_CHARS = 20_000;

export function listNotes(slug: string): Promise<ScratchNote[]> {
  return noteList.read(slug);
}

export async function addNote(slug: string, text: string): Promise<ScratchNote> {
  assertScratchText("Note", text, MAX_NOTE_CHARS);
  // Made outside the callback, so a second run adds the same note with the same ID.
  const note = { id: randomUUID(), text, createdAt: new Date().toISOString(), editedAt: null };
  await noteList.change(slug, (notes) => {
    // With 499 notes one more fits; with 500 the throw leaves the list as it was.
    if (notes.length >= MAX_NOTES) {
      throw new RpcError("BAD_REQUEST", `Note limit reached (${MAX_NOTES}). Delete a note to add more.`);
    }
    return [...notes, note];
  });
  return note;
}

/**
 * Changes a note's text. `began` is the text that the user started editing. If it is given, lines that another window
 * has changed since then are kept. Throws if both have changed the same line.
 */
export async function updateNote(
  slug: string,
  id: string,
  text: string,
  began?: string,
): Promise<ScratchNote> {
  assertScratchText("Note", text, MAX_NOTE_CHARS);
  const editedAt = new Date().toISOString();
  let edited: ScratchNote | undefined;
  await noteList.change(slug, async (notes) => {
    const note = notes.find((each) => each.id === id);
    if (!note) throw noSuchNote();
    // Without `began` there is no common starting point to compare with.
    const merged = await mergeEdits(note, { text }, began === undefined ? undefined : { text: began });
    const next = { ...merged, editedAt };
    edited = next;
    // Replaces the note in place, which keeps the oldest first.
    return notes.map((each) => (each === note ? next : each));
  });
  if (!edited) throw noSuchNote();
  return edited;
}

export function deleteNote(slug: string, id: string): Promise<void> {
  return noteList.change(slug, (notes) => {
    const rest = notes.filter((note) => note.id !== id);
    // An unknown ID is no error: equal lengths mean that nothing was removed.
    return rest.length === notes.length ? UNCHANGED : rest;
  });
}

function noSuchNote(): RpcError {
  return new RpcError("NOT_FOUND", "Note not found");
}
