import { z } from "zod";
import { RpcError } from "../../lib/rpc-error.js";
import type { StoreContext } from "../../store/context.js";
import { procedure, router } from "../procedures.js";
import { addClip, clearClips, deleteClip, listClips } from "./clips.js";
import { addNote, deleteNote, listNotes, updateNote } from "./notes.js";

const slug = z
  .string()
  .regex(/^[\w.-]+$/, "Invalid project slug")
  .refine((word) => word !== "." && word !== "..", "Invalid project slug");
const id = z.string();
const text = z.string();

const project = z.object({ slug });
const entry = z.strictObject({ slug, id });

async function slugOf({ registry }: Pick<StoreContext, "registry">, key: string): Promise<string> {
  const found = await registry.resolveSlug(key);
  if (found === null) throw new RpcError("NOT_FOUND", `Unknown project: ${key}`);
  return found;
}

const notesRouter = router({
  list: procedure.input(project).query(async ({ ctx, input }) => listNotes(await slugOf(ctx, input.slug))),
  add: procedure
    .input(z.strictObject({ slug, text }))
    .mutation(async ({ ctx, input }) => addNote(await slugOf(ctx, input.slug), input.text)),
  update: procedure
    .input(entry.extend({ text, began: text.optional() }))
    .mutation(async ({ ctx, input }) =>
      updateNote(await slugOf(ctx, input.slug), input.id, input.text, input.began),
    ),
  delete: procedure
    .input(entry)
    .mutation(async ({ ctx, input }) => deleteNote(await slugOf(ctx, input.slug), input.id)),
});

const clipsRouter = router({
  list: procedure.input(project).query(async ({ ctx, input }) => listClips(await slugOf(ctx, input.slug))),
  add: procedure
    .input(z.strictObject({ slug, text, cardId: z.string(), cardTitle: z.string() }))
    .mutation(async ({ ctx, input }) => addClip(await slugOf(ctx, input.slug), input)),
  delete: procedure
    .input(entry)
    .mutation(async ({ ctx, input }) => deleteClip(await slugOf(ctx, input.slug), input.id)),
  clear: procedure
    .input(project)
    .mutation(async ({ ctx, input }) => clearClips(await slugOf(ctx, input.slug))),
});

export const scratchRouter = router({ notes: notesRouter, clips: clipsRouter });
