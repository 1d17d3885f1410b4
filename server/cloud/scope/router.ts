/*
 * Exposes the agreed scope of a project as procedures that validate their input and pass it on to
 * the functions in `scope-procedures`. Every input names its project by slug. Setting the match
 * mode and matching work hand a client call straight to `change`. The other changes have a
 * function of their own, some of which also update the suggestions on this machine.
 */
import { z } from "zod";
import {
  scopeDocumentSchema,
  scopeMatchModeSchema,
  scopeMilestoneSchema,
} from "../../../common/records/scope.js";
import type { AgentsContext } from "../../agents/context.js";
import { createProcedureKit } from "../../lib/procedure-kit.js";
import { projectSlug } from "../../store/projects/project-slug.js";
import * as scope from "./scope-procedures.js";

const { router, procedure } = createProcedureKit<AgentsContext>();

/**
 * Refuses an empty string but accepts one of blanks, because nothing is trimmed.
 */
const name = z.string().min(1);
const project = z.object({ slug: projectSlug });
/**
 * Extends the project's input, so a card is always looked up within one project.
 */
const card = project.extend({ cardId: name });

/**
 * `kind` decides which content is required: `text` for plain text, `base64` for a PDF. Whether the
 * base64 holds a readable PDF isn't checked here. If no text can be extracted, `extractScope`
 * answers with BAD_REQUEST.
 */
const upload = z.discriminatedUnion("kind", [
  z.object({ kind: z.literal("text"), fileName: z.string(), text: z.string() }),
  z.object({ kind: z.literal("pdf"), fileName: z.string(), base64: z.string() }),
]);

/**
 * Only `in_scope` needs an item. The variants mirror `ScopeFlagResolution` in the client, so a new
 * action has to be added in both places.
 */
const resolution = z.discriminatedUnion("action", [
  z.object({ action: z.literal("in_scope"), itemId: name }),
  z.object({ action: z.literal("out_confirmed") }),
  z.object({ action: z.literal("dismissed") }),
]);

/** The scope that was agreed with a project's client. */
export const sowRouter = router({
  get: procedure.input(project).query(({ ctx, input }) => scope.getScope(ctx, input)),
  extract: procedure
    .input(project.extend({ upload, projectStart: scopeMilestoneSchema.shape.start.optional() }))
    .mutation(({ ctx, input, signal }) => scope.extractScope(ctx, input, signal)),
  save: procedure
    .input(
      project.extend({
        doc: scopeDocumentSchema,
        fileName: name,
        baseVersion: z.number().int().positive().nullable(),
        confirmReplace: z.boolean(),
        merges: z.array(z.object({ from: z.string(), into: z.string() })).optional(),
        fileBase64: z.string().optional(),
        contentType: z.string().optional(),
      }),
    )
    .mutation(({ ctx, input }) => scope.saveScope(ctx, input)),
  setMatchMode: procedure
    .input(project.extend({ matchMode: scopeMatchModeSchema }))
    .mutation(({ ctx, input }) => scope.change(ctx, input, (client) => client.setMatchMode(input.matchMode))),
  link: procedure
    .input(
      project.extend({
        itemId: name,
        kind: z.enum(["card", "commit", "pr"]),
        ref: name,
        title: z.string(),
        prState: z.string().optional(),
        source: z.enum(["match", "manual", "flag", "carry"]),
      }),
    )
    .mutation(({ ctx, input }) => scope.linkToScope(ctx, input)),
  unlink: procedure
    .input(project.extend({ linkId: name, cardId: name.optional() }))
    .mutation(({ ctx, input }) => scope.unlinkFromScope(ctx, input)),
  resolveFlag: procedure
    .input(project.extend({ flagId: name, resolution }))
    .mutation(({ ctx, input }) => scope.resolveScopeFlag(ctx, input)),
  match: procedure
    .input(
      project.extend({
        text: name,
        kind: z.enum(["card", "commit", "prompt"]),
        ref: z.string().optional(),
        title: z.string().optional(),
        record: z.boolean(),
      }),
    )
    .mutation(({ ctx, input: { slug, ...work } }) =>
      scope.change(ctx, { slug }, (client) => client.match(work)),
    ),
  cardScope: procedure.input(card).query(({ ctx, input }) => scope.cardScope(ctx, input)),
  boardScope: procedure.input(project).query(({ ctx, input }) => scope.boardScope(ctx, input)),
  dismissSuggestion: procedure.input(card).mutation(({ ctx, input }) => scope.dismissSuggestion(ctx, input)),
});
