/*
 * Offers the team's templates as procedures that check the input and hand it, with the context, to
 * the functions that do the work.
 */
import { z } from "zod";
import { onSession, procedure, router } from "../input.js";
import {
  listSharedTemplates,
  previewSharing,
  removeSharedTemplate,
  shareTemplate,
  useSharedTemplate,
} from "./template-procedures.js";

/**
 * The id becomes part of a cloud path, so only 1 to 64 letters, digits, underscores and hyphens
 * are accepted.
 */
const onTemplate = procedure.input(z.object({ id: z.string().regex(/^[A-Za-z0-9_-]{1,64}$/) }));

export const sharedTemplatesRouter = router({
  list: procedure.query(({ ctx }) => listSharedTemplates(ctx)),
  preview: onSession.query(({ ctx, input }) => previewSharing(ctx, input)),
  share: onSession.mutation(({ ctx, input }) => shareTemplate(ctx, input)),
  remove: onTemplate.mutation(({ ctx, input }) => removeSharedTemplate(ctx, input)),
  use: onTemplate
    .input(z.object({ includeMcp: z.boolean() }))
    .mutation(({ ctx, input }) => useSharedTemplate(ctx, input)),
});
