/*
 * Defines the procedures for client reviews and for review links, and checks their input before
 * any of the functions behind them runs. The small schemas at the top are shared: a design version
 * is extended to a thread, a reply or a set of thread ids. Functions that take the cloud itself
 * instead of the context get it from requireCloud in the handler.
 */
import { z } from "zod";
import { createProcedureKit } from "../../lib/procedure-kit.js";
import { requireCloud } from "../../store/cloud/require-cloud.js";
import { projectSlug } from "../../store/projects/project-slug.js";
import type { SitesContext } from "../context.js";
import { resolveThread } from "./resolve-thread.js";
import { openRequests, removeComment, removeFile, setCommentStatus } from "./review-cloud.js";
import { setReviewPassword } from "./review-password.js";
import { applyThreads, replyToReview, reviewComments } from "./review-procedures.js";
import * as sites from "./review-sites.js";
import { convertThreads, threadsToCard } from "./threads-to-card.js";

const { router, procedure } = createProcedureKit<SitesContext>();

/**
 * Used where an empty string would make no sense, such as ids and addresses. The plain text schema
 * below accepts an empty string.
 */
const name = z.string().min(1);
const text = z.string();
/**
 * Identifies one version of a design, not the design as a whole. The version must be an integer.
 */
const design = z.object({ projectSlug, designCardId: text, version: z.number().int() });
const thread = design.extend({ clientSlug: text, threadId: text });
const status = z.enum(["active", "resolved"]);
const position = z.object({
  x: z.number().optional(),
  y: z.number().optional(),
  selector: text.optional(),
  elementText: text.optional(),
});

/**
 * The inbox input may be missing altogether, and so may its status; both cases list the active
 * requests. A null password passes the check and removes the current one.
 */
export const reviewRouter = router({
  setPassword: procedure
    .input(z.object({ slug: projectSlug, password: text.nullable() }))
    .mutation(({ ctx, input }) => setReviewPassword(ctx, input)),
  comments: procedure.input(design).query(({ ctx, input }) => reviewComments(ctx, input)),
  inbox: procedure
    .input(z.object({ status: z.enum(["active", "resolved", "all"]).optional() }).optional())
    .query(({ ctx, input }) => openRequests(requireCloud(ctx), input?.status ?? "active")),
  reply: procedure
    .input(
      design.extend({
        clientSlug: text,
        body: text,
        threadRootId: text.optional(),
        loc: position.optional(),
        pageUrl: text.optional(),
      }),
    )
    .mutation(({ ctx, input }) => replyToReview(ctx, input)),
  resolve: procedure
    .input(z.object({ id: name, status }))
    .mutation(({ ctx, input }) => setCommentStatus(requireCloud(ctx), input.id, input.status)),
  takeDown: procedure
    .input(z.object({ id: name }))
    .mutation(({ ctx, input }) => removeComment(requireCloud(ctx), input.id)),
  removeFile: procedure
    .input(z.object({ id: z.uuid() }))
    .mutation(({ ctx, input }) => removeFile(requireCloud(ctx), input.id)),
  applyThreads: procedure
    .input(design.extend({ threadIds: z.array(text).min(1) }))
    .mutation(({ ctx, input }) => applyThreads(ctx, input)),
  convertToCard: procedure.input(thread).mutation(async ({ ctx, input: { threadId, ...version } }) => {
    // A single thread takes the same path as a group, so asking twice finds the same card. Only
    // these three fields are returned, whatever else the result holds.
    const { cardId, slug, deduped } = await threadsToCard(ctx, { ...version, threadIds: [threadId] });
    return { cardId, slug, deduped };
  }),
  convertThreadsToCard: procedure
    .input(z.object({ threads: z.array(thread).min(1) }))
    .mutation(({ ctx, input }) => convertThreads(ctx, input)),
  resolveThread: procedure
    .input(design.extend({ id: text, status }))
    .mutation(({ ctx, input }) => resolveThread(ctx, input)),
});

/**
 * Exactly one project field must be given. With neither, the comparison is true !== true, and with
 * both it is false !== false, so both are refused. Neither field can be an empty string, which
 * matters because createReviewSite decides by truthiness. The site's own name may be empty.
 */
const newSite = z
  .object({
    url: name,
    name: text,
    projectSlug: name.pipe(projectSlug).optional(),
    newProjectName: name.optional(),
  })
  .refine(
    ({ projectSlug, newProjectName }) => (projectSlug === undefined) !== (newProjectName === undefined),
    "Choose a project or name a new one.",
  );
/**
 * Updating, rotating, deleting and listing requests all address a site by this id.
 */
const site = z.object({ id: name });

export const reviewSitesRouter = router({
  list: procedure.query(({ ctx }) => sites.reviewSites(ctx)),
  create: procedure.input(newSite).mutation(({ ctx, input }) => sites.createReviewSite(ctx, input)),
  update: procedure
    .input(site.extend({ name: text.optional(), enabled: z.boolean().optional() }))
    .mutation(({ ctx, input }) => sites.updateReviewSite(ctx, input)),
  rotate: procedure.input(site).mutation(({ ctx, input }) => sites.rotateReviewSite(ctx, input)),
  delete: procedure.input(site).mutation(({ ctx, input }) => sites.deleteReviewSite(ctx, input)),
  requests: procedure.input(site).query(({ ctx, input }) => sites.requestsOnSite(ctx, input)),
});
