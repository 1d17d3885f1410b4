import { z } from "zod";
import { focusColorSchema, MAX_CLIP_CHARS } from "../../common/records/focus-session.js";
import { beganSchema } from "../lib/edits/began.js";
import { changeSessionHours, edited } from "./guards.js";
import { onSession } from "./input.js";

const MIN_ENTRY_MS = 60_000;

const id = z.string();
const word = z.string().min(1);
const text = z.string().default("");
const clipText = z.string().min(1).max(MAX_CLIP_CHARS);
const duration = z.number().int().min(MIN_ENTRY_MS);

const onInjection = onSession.input(z.object({ injectionId: id }));
const onNote = onSession.input(z.object({ noteId: id }));
const onItem = onNote.input(z.object({ itemId: id }));
const onBookmark = onSession.input(z.object({ bookmarkId: id }));
const onClip = onSession.input(z.object({ clipId: id }));
const onEntry = onSession.input(z.object({ entryId: id }));

/**
 * The procedures that change the user's notes, prompts and other material of a session. Each returns the whole session.
 */
export const materialProcedures = {
  addInjection: onSession
    .input(z.object({ name: word, description: text, body: text, images: z.array(z.string()).default([]) }))
    .mutation(({ ctx, input: { sessionId, ...fields } }) =>
      edited(ctx, (store) => store.addInjection(sessionId, fields)),
    ),
  updateInjection: onInjection
    .input(
      z.object({
        patch: z.object({
          name: word.optional(),
          description: z.string().optional(),
          body: z.string().optional(),
          images: z.array(z.string()).optional(),
        }),
        began: beganSchema,
      }),
    )
    .mutation(({ ctx, input: { sessionId, injectionId, patch, began } }) =>
      edited(ctx, (store) => store.updateInjection(sessionId, injectionId, patch, began)),
    ),
  deleteInjection: onInjection.mutation(({ ctx, input }) =>
    edited(ctx, (store) => store.deleteInjection(input.sessionId, input.injectionId)),
  ),

  addNote: onSession
    .input(z.object({ title: word, text, kind: z.enum(["text", "checklist"]).default("text") }))
    .mutation(({ ctx, input: { sessionId, ...fields } }) =>
      edited(ctx, (store) => store.addNote(sessionId, fields)),
    ),
  updateNote: onNote
    .input(
      z.object({
        patch: z.object({ title: word.optional(), text: z.string().optional() }),
        began: beganSchema,
      }),
    )
    .mutation(({ ctx, input: { sessionId, noteId, patch, began } }) =>
      edited(ctx, (store) => store.updateNote(sessionId, noteId, patch, began)),
    ),
  deleteNote: onNote.mutation(({ ctx, input }) =>
    edited(ctx, (store) => store.deleteNote(input.sessionId, input.noteId)),
  ),
  addChecklistItem: onNote
    .input(z.object({ text: word }))
    .mutation(({ ctx, input }) =>
      edited(ctx, (store) => store.addChecklistItem(input.sessionId, input.noteId, input.text)),
    ),
  updateChecklistItem: onItem
    .input(
      z.object({
        patch: z.strictObject({ text: word.optional(), done: z.boolean().optional() }),
        began: beganSchema,
      }),
    )
    .mutation(({ ctx, input: { sessionId, noteId, itemId, patch, began } }) =>
      edited(ctx, (store) => store.updateChecklistItem(sessionId, noteId, itemId, patch, began)),
    ),
  deleteChecklistItem: onItem.mutation(({ ctx, input }) =>
    edited(ctx, (store) => store.deleteChecklistItem(input.sessionId, input.noteId, input.itemId)),
  ),

  toggleBookmark: onSession
    .input(
      z.object({
        path: word.max(4_096),
        line: z.number().int().min(1),
        text: z.string().max(10_000).default(""),
      }),
    )
    .mutation(({ ctx, input: { sessionId, ...bookmark } }) =>
      edited(ctx, (store) => store.toggleBookmark(sessionId, bookmark)),
    ),
  updateBookmark: onBookmark
    .input(z.object({ note: z.string().max(2_000) }))
    .mutation(({ ctx, input }) =>
      edited(ctx, (store) => store.updateBookmark(input.sessionId, input.bookmarkId, input)),
    ),
  deleteBookmark: onBookmark.mutation(({ ctx, input }) =>
    edited(ctx, (store) => store.deleteBookmark(input.sessionId, input.bookmarkId)),
  ),

  addClip: onSession
    .input(z.object({ label: text, text: clipText, pinned: z.boolean().optional() }))
    .mutation(({ ctx, input: { sessionId, ...clip } }) =>
      edited(ctx, (store) => store.addClip(sessionId, clip)),
    ),
  updateClip: onClip
    .input(
      z.object({
        patch: z.strictObject({
          label: z.string().optional(),
          text: clipText.optional(),
          pinned: z.boolean().optional(),
        }),
      }),
    )
    .mutation(({ ctx, input }) =>
      edited(ctx, (store) => store.updateClip(input.sessionId, input.clipId, input.patch)),
    ),
  deleteClip: onClip.mutation(({ ctx, input }) =>
    edited(ctx, (store) => store.deleteClip(input.sessionId, input.clipId)),
  ),

  addTimeEntry: onSession
    .input(
      z.object({
        date: z.string().regex(/^\d{4}-\d{2}-\d{2}$/),
        startedAt: z.iso.datetime().optional(),
        durationMs: duration,
      }),
    )
    .mutation(({ ctx, input }) => edited(ctx, (store) => store.addManualEntry(input.sessionId, input))),
  updateTimeEntry: onEntry
    .input(z.object({ overrideMs: duration }))
    .mutation(({ ctx, input: { sessionId, entryId, overrideMs } }) =>
      changeSessionHours(ctx, sessionId, (store) => store.updateTimeEntry(sessionId, entryId, overrideMs)),
    ),
  deleteTimeEntry: onEntry.mutation(({ ctx, input: { sessionId, entryId } }) =>
    changeSessionHours(ctx, sessionId, (store) => store.deleteTimeEntry(sessionId, entryId)),
  ),
  markEntriesLogged: onSession
    .input(z.object({ entryIds: z.array(id).min(1) }))
    .mutation(({ ctx, input }) =>
      edited(ctx, (store) => store.markEntriesLogged(input.sessionId, input.entryIds)),
    ),

  addChild: onSession
    .input(z.object({ model: word }))
    .mutation(({ ctx, input }) => edited(ctx, (store) => store.addChild(input.sessionId, input.model))),
  updateChild: onSession
    .input(
      z.object({
        childId: id,
        patch: z.strictObject({
          name: z.string().nullable().optional(),
          color: focusColorSchema.nullable().optional(),
        }),
      }),
    )
    .mutation(({ ctx, input }) =>
      edited(ctx, (store) => store.updateChild(input.sessionId, input.childId, input.patch)),
    ),
};
