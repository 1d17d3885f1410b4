import { z } from "zod";
import { scopeDocumentSchema, scopeItemSchema } from "../../../common/records/scope.js";

/**
 * A scope that the user is still editing. Unlike in a saved scope, the title and the reference of an item may be empty.
 */
const typedDocument = scopeDocumentSchema.extend({
  items: z.array(scopeItemSchema.extend({ title: z.string(), sourceRef: z.string() })),
});

const leftReview = z.object({
  base: z.object({ doc: typedDocument, fileName: z.string(), baseVersion: z.number().nullable() }),
  doc: typedDocument,
  merges: z.array(z.object({ from: z.string(), into: z.string() })),
});

/**
 * The unsaved work on a scope, which is stored when the page closes, so that the user can continue later. It doesn't
 * contain the document's own file, which is too large.
 */
const leftScopeWork = z.object({
  projectStart: z.string().nullable(),
  /** What Claude found in a document. */
  draft: leftReview.nullable(),
  /** The saved scope with the user's changes. */
  edited: leftReview.nullable(),
  /** The text of the document. */
  text: z.object({ fileName: z.string(), text: z.string() }).nullable(),
});

export type LeftReview = z.infer<typeof leftReview>;
export type LeftScopeWork = z.infer<typeof leftScopeWork>;

/**
 * Reads the work that was stored when the page was last closed. Null if there is none, or if another version of Plenara
 * has stored it in another form.
 */
export function readLeftScopeWork(left: unknown): LeftScopeWork | null {
  return leftScopeWork.safeParse(left).data ?? null;
}
