/*
 * Offers a project's notes and clips as procedures. A call first passes the slug check, then the
 * lookup of the project in the registry, and only then reaches the functions that read or change
 * the lists. Inputs with more than a slug are strict, so an unknown field is refused.
 */
import { z } from "zod";
import { RpcError } from "../../lib/rpc-error.js";
import { projectSlug } from "../../store/projects/project-slug.js";
import { procedure, router } from "../procedures.js";
import { addClip, clearClips, deleteClip, listClips } from "./clips.js";
import { addNote, deleteNote, listNotes, updateNote } from "./notes.js";

const slug = z
  .string()
  .regex(/^[\w.-]+$/, "Invalid project slug")
  .refine((word) => word !== "." && word !== "..", "Invalid project slug")
  .pipe(projectSlug);
const id = z.string();
const text = z.string();

const project = z.object({ slug });
const entry = z.strictObject({ slug, id });

/**
 * Without this, a well-formed slug of no known project would get as far as the files.
 */
const onProject = procedure.input(project).use(async ({ ctx, input, next }) => {
  if (!(await ctx.registry.get(input.slug))) {
    throw new RpcError("NOT_FOUND", `Unknown project: ${input.slug}`);
  }
  return next();
});

const notesRouter = router({
  list: onProject.query(({ input }) => listNotes(input.slug)),
  add: onProject
    .input(z.strictObject({ slug, text }))
    .mutation(({ input }) => addNote(input.slug, input.text)),
  update: onProject
    .input(entry.extend({ text, began: text.optional() }))
    .mutation(({ input }) => updateNote(input.slug, input.id, input.text, input.began)),
  delete: onProject.input(entry).mutation(({ input }) => deleteNote(input.slug, input.id)),
});

const clipsRouter = router({
  list: onProject.query(({ input }) => listClips(input.slug)),
  add: onProject
    .input(z.strictObject({ slug, text, cardId: z.string(), cardTitle: z.string() }))
    .mutation(({ input }) => addClip(input.slug, input)),
  delete: onProject.input(entry).mutation(({ input }) => deleteClip(input.slug, input.id)),
  clear: onProject.mutation(({ input }) => clearClips(input.slug)),
});

export const scratchRouter = router({ notes: notesRouter, clips: clipsRouter });
