/*
 * Defines the remote procedures of the Cowork area and re-exports the routers of neighbouring
 * areas. A call's input is first checked against its zod schema, which also trims texts and fills
 * in defaults, and then goes to a handler. The handlers are thin: they call a store obtained from
 * the context or pass the context and input on to a function in another module. Small schemas
 * shared by several procedures stand before the router, and the plan procedures are spread in at
 * its end.
 */
import { z } from "zod";
import { TEST_REQUEST_MAX_BYTES } from "../../common/cowork/build-your-own.js";
import { BUILD_TYPES, EXAMPLE_MODES, PALETTE_INTENTS } from "../../common/designs/brief.js";
import { MAX_ITEM_TITLE, MAX_PROJECT_NAME } from "../../common/field-limits.js";
import { isObject } from "../../common/json.js";
import { answerPrompt } from "../agents/terminal/answer-prompt.js";
import { enhanceCoworkPrompt } from "../agents/text-jobs/enhance-cowork-prompt.js";
import { errorMessage } from "../lib/log.js";
import { createProcedureKit } from "../lib/procedure-kit.js";
import { RpcError } from "../lib/rpc-error.js";
import { projectSlug } from "../store/projects/project-slug.js";
import { draftPackage } from "./chips/build/draft-state.js";
import { canTurnIntoSkill, startBuildYourOwn } from "./chips/build/start-run.js";
import { submitDraftChip } from "./chips/build/submit-draft.js";
import { testDraftChip } from "./chips/build/test-draft.js";
import { runChip } from "./chips/run/run-chip.js";
import type { CoworkContext } from "./context.js";
import { deliverRunResult, exportGoogleDoc, saveRunFileToDocs } from "./delivery/procedures.js";
import { geoEnhance } from "./designs/geo-enhance.js";
import { bringDesignBack, dnaPreview, listDnaReviews } from "./designs/made-designs.js";
import { runDna } from "./designs/run-dna.js";
import { generateAsset, LOST_ASSET } from "./designs/studio-assets.js";
import { exportContent, pastResultDocx } from "./items/content-export.js";
import { continueWithClaude } from "./items/continue-with-claude.js";
import { createDevRequest, requestStatus } from "./items/dev-requests.js";
import {
  runEmail,
  saveEmailDraft,
  sendEmail,
  suggestKnowledgeProjects,
  updateEmailDraft,
} from "./items/email-items.js";
import { listItemStates } from "./items/item-states.js";
import {
  assignItem,
  listArchivedProjects,
  removeProject,
  renameItem,
  restoreProject,
} from "./items/items.js";
import { linkedCardStatus } from "./items/linked-card-status.js";
import { runStatus } from "./items/tracked-run.js";
import { planProcedures } from "./marketing/procedures.js";
import { runGscReview } from "./search-review/run-review.js";
import { startSiteUpdate } from "./sites/start-site-update.js";
import {
  downloadSessionFile,
  sendReply,
  sessionPrompt,
  sessionStatus,
  sessionTranscript,
} from "./transcript/session-procedures.js";

/**
 * Ties the kit to `CoworkContext`, so that `ctx` is typed in the handlers below without
 * annotations.
 */
const { router, procedure } = createProcedureKit<CoworkContext>();

/**
 * Refuses "" but doesn't trim, so a text of one space passes. Schemas that must refuse blank text
 * trim first, as `renameItem` does: there " " becomes "" and fails the minimum of 1.
 */
const name = z.string().min(1);
/**
 * Unlike `itemId` below, this accepts an empty string, so a handler can't count on having a real
 * id. `extend` returns a new schema, which is why the procedures below can add their own fields
 * without affecting each other.
 */
const id = z.object({ id: z.string() });
/**
 * `pipe` runs the slug check on the value that has passed `name`, so an empty slug is refused
 * before `projectSlug` sees it. Procedures that need just the card take `pick({ cardId: true })`,
 * which keeps the rule that the id isn't empty.
 */
const session = z.object({ slug: name.pipe(projectSlug), cardId: name });
/**
 * For procedures whose input calls the field `itemId` instead of `id`. The names aren't
 * interchangeable, because callers send them as part of the input.
 */
const itemId = z.object({ itemId: name });
/**
 * Counts UTF-8 bytes, not characters: "é" has a length of 1 but takes 2 bytes, so a text of 100 of
 * them counts as 200. A request of exactly the maximum still fits. `testDraftChip` trims before it
 * applies this check, so surrounding spaces don't count towards the limit.
 */
const fitsTest = (request: string) => Buffer.byteLength(request) <= TEST_REQUEST_MAX_BYTES;
/**
 * Both the object and its `query` may be absent, so a handler must read `input?.query` or pass on
 * an input that may be undefined. A query of 200 characters passes, and one of 201 is refused, not
 * shortened.
 */
const search = z.object({ query: z.string().max(200).optional() }).optional();

/**
 * Reads are declared as queries and changes as mutations. Defaults are filled in before the
 * handler runs: `geoEnhance` without `minGrade` gets "B". `runDna` also has a rule across fields:
 * a `brandDescription` of " " is blank after trimming, so the call is refused unless it has an
 * `exampleUploadId`. In `runChip`, `values` is only checked to be an object, so its entries reach
 * the handler as `unknown`. `planProcedures` is spread last, so an entry there would win over one
 * of the same name above.
 */
export const coworkerRouter = router({
  listItems: procedure
    .input(z.object({ includeArchived: z.boolean().default(false) }).optional())
    .query(async ({ ctx, input }) => (await ctx.getCoworkerStore()).list(input)),
  listItemStates: procedure.query(({ ctx }) => listItemStates(ctx)),
  listProjects: procedure.query(async ({ ctx }) => (await ctx.getCoworkerProjectStore()).list()),
  createProject: procedure
    .input(z.object({ name }))
    .mutation(async ({ ctx, input }) => (await ctx.getCoworkerProjectStore()).create(input)),
  renameProject: procedure
    .input(id.extend({ name }))
    .mutation(async ({ ctx, input }) =>
      (await ctx.getCoworkerProjectStore()).update(input.id, { name: input.name }),
    ),
  assignItem: procedure
    .input(id.extend({ projectId: z.string().nullable() }))
    .mutation(({ ctx, input }) => assignItem(ctx, input)),
  renameItem: procedure
    .input(id.extend({ title: z.string().trim().min(1).max(MAX_ITEM_TITLE) }))
    .mutation(({ ctx, input }) => renameItem(ctx, input)),
  pinItem: procedure
    .input(id.extend({ pinned: z.boolean() }))
    .mutation(async ({ ctx, input }) =>
      (await ctx.getCoworkerStore()).update(input.id, { pinned: input.pinned }),
    ),
  seeItem: procedure.input(id).mutation(async ({ ctx, input }) => {
    // Waits for the store before answering, so a failure there rejects the call and `ok` isn't
    // returned.
    await (await ctx.getCoworkerStore()).see(input.id);
    // `as const` gives callers the literal type `true` instead of `boolean`, because failure is
    // reported by throwing and not by `ok: false`.
    return { ok: true } as const;
  }),
  /** Returns the form's input of a run that failed. Null if it is unknown. */
  runRequest: procedure
    .input(z.object({ itemId: name }))
    .query(async ({ ctx, input }) => (await ctx.getCoworkerStore()).requestOf(input.itemId)),
  deleteItem: procedure.input(id).mutation(async ({ ctx, input }) => {
    // Calls the store's `remove`, whereas `archiveItem` below just sets a flag, which
    // `unarchiveItem` sets back.
    await (await ctx.getCoworkerStore()).remove(input.id);
    return { ok: true } as const;
  }),
  listArchivedItems: procedure
    .input(search)
    .query(async ({ ctx, input }) => (await ctx.getCoworkerStore()).listArchived(input)),
  listArchivedProjects: procedure
    .input(search)
    .query(({ ctx, input }) => listArchivedProjects(ctx, input?.query)),
  archiveItem: procedure
    .input(id)
    .mutation(async ({ ctx, input }) => (await ctx.getCoworkerStore()).update(input.id, { archived: true })),
  unarchiveItem: procedure
    .input(id)
    .mutation(async ({ ctx, input }) => (await ctx.getCoworkerStore()).update(input.id, { archived: false })),
  removeProject: procedure
    .input(id.extend({ items: z.enum(["move-to-main", "archive"]) }))
    .mutation(({ ctx, input }) => removeProject(ctx, input)),
  restoreProject: procedure.input(id).mutation(({ ctx, input }) => restoreProject(ctx, input)),
  linkedCardStatus: procedure
    .input(z.object({ cards: z.array(z.object({ slug: projectSlug, cardId: z.string() })).max(200) }))
    .query(({ ctx, input }) => linkedCardStatus(ctx, input)),

  continueWithClaude: procedure
    .input(z.object({ itemId: z.string().optional(), title: name, prompt: name }))
    .mutation(({ ctx, input }) => continueWithClaude(ctx, input)),
  createDevRequest: procedure
    .input(
      z.object({
        targetProjectId: name,
        title: name,
        description: name,
        neededBy: name,
        requesterName: name,
        createTeamworkTask: z.boolean().default(true),
      }),
    )
    .mutation(({ ctx, input }) => createDevRequest(ctx, input)),
  requestStatus: procedure
    .input(z.object({ cardIds: z.array(z.string()) }))
    .query(({ ctx, input }) => requestStatus(ctx, input)),
  enhancePrompt: procedure
    .input(z.object({ kind: z.enum(["email", "proposal", "dev", "marketing", "chat"]), text: name }))
    .mutation(async ({ input }) => {
      // Covers the enhancement alone. Input that doesn't fit the schema, such as an unlisted
      // `kind` or an empty `text`, is refused before this handler runs.
      try {
        // The `await` has to stay inside the `try`. Without it, `text` would be a pending promise,
        // and its rejection would bypass the `catch` below.
        return { text: await enhanceCoworkPrompt(input.kind, input.text) };
      } catch (error) {
        // Carries the original message over into an `RpcError`. `||` is used instead of `??` so
        // that an error with an empty message also gets the fallback text, since `??` would let ""
        // through.
        throw new RpcError("INTERNAL_SERVER_ERROR", errorMessage(error) || "Prompt enhancement failed");
      }
    }),

  runEmail: procedure
    .input(
      z.object({
        mode: z.enum(["reply", "compose"]),
        threadId: z.string().optional(),
        messageId: z.string().optional(),
        to: z.string().optional(),
        instruction: name,
        tone: z.string().default("Friendly"),
        knowledgeProjectSlugs: z.array(z.string()).optional(),
        subject: z.string().optional(),
        after: z.string().optional(),
      }),
    )
    .mutation(({ ctx, input }) => runEmail(ctx, input)),
  suggestKnowledgeProjects: procedure
    .input(z.object({ from: z.string() }))
    .query(({ ctx, input }) => suggestKnowledgeProjects(ctx, input)),
  updateEmailDraft: procedure
    .input(
      id.extend({
        draft: z.object({
          to: z.string(),
          subject: z.string(),
          body: z.string(),
          bodyHtml: z.string().optional(),
          threadId: z.string().optional(),
          inReplyTo: z.string().optional(),
          references: z.string().optional(),
        }),
      }),
    )
    .mutation(({ ctx, input }) => updateEmailDraft(ctx, input)),
  saveEmailDraft: procedure
    .input(id.extend({ mayReplaceChanged: z.boolean().optional() }))
    .mutation(({ ctx, input }) => saveEmailDraft(ctx, input)),
  sendEmail: procedure.input(id).mutation(({ ctx, input }) => sendEmail(ctx, input)),

  runGscReview: procedure
    .input(
      z.object({
        url: name,
        exportsDir: z.string().optional(),
        focus: z.string().optional(),
        performance: z.object({ file: name, text: z.string(), tables: z.string() }).optional(),
        brandTerms: z.string().optional(),
      }),
    )
    .mutation(({ ctx, input }) => runGscReview(ctx, input)),

  runDna: procedure
    .input(
      z
        .object({
          projectName: z.string().trim().min(1).max(MAX_PROJECT_NAME),
          clientSlug: z.string().optional(),
          domain: z.string().default(""),
          competitors: z.array(z.string()).default([]),
          brandDescription: z.string().default(""),
          brandVision: z.string().default(""),
          future: z.string().optional(),
          buildType: z.enum(BUILD_TYPES).default("website"),
          exampleUploadId: name.optional(),
          exampleName: z.string().optional(),
          exampleMode: z.enum(EXAMPLE_MODES).optional(),
          paletteIntent: z.enum(PALETTE_INTENTS).optional(),
        })
        .refine(
          ({ brandDescription, exampleUploadId }) => brandDescription.trim() !== "" || exampleUploadId,
          "Describe the brand or upload files to build from.",
        ),
    )
    .mutation(({ ctx, input }) => runDna(ctx, input)),
  generateAsset: procedure
    .input(
      z.object({
        cartridgeId: name,
        label: z.string(),
        outExt: z.string(),
        args: z.record(z.string(), z.string()),
        pictures: z.record(z.string(), z.string()).default({}),
      }),
    )
    .mutation(({ ctx, input }) => generateAsset(ctx, input)),
  assetStatus: procedure
    .input(z.object({ jobId: name }))
    .query(({ input }) => runStatus(input.jobId, LOST_ASSET)),
  listDnaReviews: procedure.query(({ ctx }) => listDnaReviews(ctx)),
  dnaPreview: procedure
    .input(z.object({ cardId: z.string(), outputSlug: z.string().optional() }))
    .query(({ input }) => dnaPreview(input.cardId, input.outputSlug)),
  bringDesignBack: procedure
    .input(z.object({ slug: name.pipe(projectSlug), cardId: name }))
    .mutation(({ ctx, input }) => bringDesignBack(ctx, input)),
  geoEnhance: procedure
    .input(z.object({ cardId: name, minGrade: z.enum(["A", "B", "C"]).default("B") }))
    .mutation(({ ctx, input }) => geoEnhance(ctx, input)),

  listDeployedSites: procedure.query(({ ctx }) => ctx.clientSites.listWithConnections()),
  startSiteUpdate: procedure
    .input(z.object({ siteId: name, instructions: name, uploadIds: z.array(z.string()).default([]) }))
    .mutation(({ ctx, input }) => startSiteUpdate(ctx, input)),
  ensureWpDeployProject: procedure.mutation(async ({ ctx }) => ({
    slug: await ctx.clientSites.ensureDeployProject(),
  })),
  runWpDeploy: procedure
    .input(
      z.object({
        dnaSlug: z.string(),
        dnaName: z.string(),
        dnaUrl: z.string(),
        wpSiteId: z.string(),
        mode: z.enum(["deploy", "update"]),
      }),
    )
    .mutation(({ ctx, input }) => ctx.clientSites.deployDesign(input)),

  sessionTranscript: procedure
    .input(session.extend({ offset: z.number().min(0).default(0), file: z.string().optional() }))
    .query(({ ctx, input }) => sessionTranscript(ctx, input)),
  sessionStatus: procedure.input(session).query(({ ctx, input }) => sessionStatus(ctx, input)),
  sessionPrompt: procedure
    .input(session.pick({ cardId: true }))
    .query(({ ctx, input }) => sessionPrompt(ctx, input)),
  answerPrompt: procedure
    .input(session.pick({ cardId: true }).extend({ menuId: z.string(), index: z.number().int().min(0) }))
    .mutation(({ ctx, input }) => answerPrompt(ctx.terminalManager, input.cardId, input.menuId, input.index)),
  sendReply: procedure
    .input(session.extend({ text: name }))
    .mutation(({ ctx, input }) => sendReply(ctx, input)),
  downloadSessionFile: procedure
    .input(session.extend({ path: z.string(), asPage: z.boolean().optional() }))
    .query(({ ctx, input }) => downloadSessionFile(ctx, input)),

  runChip: procedure
    .input(
      z.object({
        chipId: name,
        request: z.string().trim().optional(),
        values: z.custom<Record<string, unknown>>(isObject).optional(),
        files: z
          .array(z.object({ fieldId: z.string(), name: z.string(), base64: z.string() }))
          .max(20)
          .optional(),
        note: z.string().optional(),
        result: z.object({ format: z.string(), destination: z.string() }).optional(),
      }),
    )
    .mutation(({ ctx, input }) => runChip(ctx, input)),
  deliverRunResult: procedure
    .input(z.object({ itemId: z.string() }))
    .mutation(({ ctx, input }) => deliverRunResult(ctx, input)),
  exportGoogleDoc: procedure
    .input(
      id.extend({
        draft: z.object({ title: z.string(), body: z.string() }).optional(),
        folderId: z.string().optional(),
      }),
    )
    .mutation(({ ctx, input }) => exportGoogleDoc(ctx, input)),
  exportContent: procedure
    .input(
      id.extend({
        kind: z.enum(["markdown", "docx"]),
        draft: z.object({
          title: z.string(),
          body: z.string().optional(),
          description: z.string().optional(),
        }),
      }),
    )
    .mutation(({ ctx, input }) => exportContent(ctx, input)),
  pastResultDocx: procedure.input(id).mutation(({ ctx, input }) => pastResultDocx(ctx, input)),
  saveRunFileToDocs: procedure
    .input(z.object({ itemId: z.string(), path: z.string() }))
    .mutation(({ ctx, input }) => saveRunFileToDocs(ctx, input)),
  canTurnIntoSkill: procedure.input(session).query(({ ctx, input }) => canTurnIntoSkill(ctx, input)),
  startBuildYourOwn: procedure
    .input(z.object({ fromSession: session.optional() }))
    .mutation(({ ctx, input }) => startBuildYourOwn(ctx, input)),
  draftPackage: procedure.input(itemId).query(({ ctx, input }) => draftPackage(ctx, input)),
  testDraftChip: procedure
    .input(
      itemId.extend({ request: z.string().trim().min(1).refine(fitsTest, "Keep the request under 20 KB.") }),
    )
    .mutation(({ ctx, input }) => testDraftChip(ctx, input)),
  submitDraftChip: procedure.input(itemId).mutation(({ ctx, input }) => submitDraftChip(ctx, input)),

  ...planProcedures,
});

export { adsRouter } from "./ads/routers.js";
export { brandRouter } from "./brand/router.js";
export { capabilitiesRouter } from "./capabilities-router.js";
export { seoRouter } from "./seo/routers.js";
