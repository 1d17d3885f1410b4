import { z } from "zod";
import { scopeDocumentSchema, scopeItemSchema } from "../../../common/records/scope.js";

/** A field that somebody is about to fill may be empty. */
const typedDocument = scopeDocumentSchema.extend({
  items: z.array(scopeItemSchema.extend({ title: z.string(), sourceRef: z.string() })),
});

const leftReview = z.object({
  base: z.object({ doc: typedDocument, fileName: z.string(), baseVersion: z.number().nullable() }),
  doc: typedDocument,
  merges: z.array(z.object({ from: z.string(), into: z.string() })),
});

/** What a page leaves of a scope that wasn't saved. The document's own file is too large for that. */
const leftScopeWork = z.object({
  projectStart: z.string().nullable(),
  /** What was read out of a document. */
  draft: leftReview.nullable(),
  /** The saved scope, as it was being edited. */
  edited: leftReview.nullable(),
  /** Of the document. */
  text: z.object({ fileName: z.string(), text: z.string() }).nullable(),
});

export type LeftReview = z.infer<typeof leftReview>;
export type LeftScopeWork = z.infer<typeof leftScopeWork>;

/** Null for nothing, and for what a page of another version may have left. */
export function readLeftScopeWork(left: unknown): LeftScopeWork | null {
  return leftScopeWork.safeParse(left).data ?? null;
}
