/*
 * Defines the API for review comments: it checks each input against a schema and passes it on.
 * Longer work goes to the functions for reviewing, placing, applying and sending, while small
 * edits go straight to the store through `edited`. The called functions rely on some limits that
 * are checked only here.
 */
import { z } from "zod";
import { FOCUS_FILE_MAX_BYTES } from "../files/read-file.js";
import { asRefusal, edited, focusSession } from "../guards.js";
import { onSession, router, workspacePath } from "../input.js";
import { addComment, applySuggestion, listComments } from "./review-procedures.js";
import { REVIEWERS, reviewTurn } from "./review-turn.js";
import { sendReview } from "./send-review.js";

/**
 * Lines count from 1. addComment checks only the order of the two numbers and the upper end, so
 * this keeps out zero and negative numbers.
 */
const line = z.number().int().min(1);
const body = z.string().max(20_000);
const suggestion = z.string().max(FOCUS_FILE_MAX_BYTES);
/**
 * Inputs add up: a procedure that extends this one with its own fields receives them together with
 * sessionId and id.
 */
const onComment = onSession.input(z.object({ id: z.string() }));

/**
 * Without ids, `send` takes the pending comments. With ids it takes exactly those, even if they
 * were sent before. The hash for `applySuggestion` must have 40 lowercase hex digits, the form in
 * which contentHash returns it.
 */
export const reviewRouter = router({
  reviewTurn: onSession
    .input(z.object({ turn: z.number().int().min(1).max(1_000_000_000), model: z.enum(REVIEWERS) }))
    .mutation(async ({ ctx, input }) => {
      // The session is loaded outside asRefusal, which covers only the review itself. Plain errors
      // from there, such as a turn that isn't on the timeline, reach the caller as BAD_REQUEST
      // with their message.
      const session = await focusSession(ctx, input.sessionId);
      return asRefusal(() => reviewTurn(ctx, session, input.turn, input.model));
    }),
  list: onSession.query(({ ctx, input }) => listComments(ctx, input)),
  add: onSession
    .input(
      z.object({
        path: workspacePath,
        startLine: line,
        endLine: line,
        body,
        suggestion: suggestion.optional(),
      }),
    )
    .mutation(({ ctx, input }) => addComment(ctx, input)),
  update: onComment
    /** A `suggestion` of null removes the comment's suggestion. */
    .input(z.object({ body: body.optional(), suggestion: suggestion.nullish() }))
    .mutation(async ({ ctx, input: { sessionId, id, ...change } }) => {
      // The ids were split off above, so `change` holds only the body and the suggestion. A field
      // that was left out keeps its value, which is why null is needed to remove a suggestion.
      await edited(ctx, (store) => store.updateReviewComment(sessionId, id, change));
      return { ok: true } as const;
    }),
  delete: onComment.mutation(async ({ ctx, input }) => {
    await edited(ctx, (store) => store.deleteReviewComment(input.sessionId, input.id));
    return { ok: true } as const;
  }),
  clearSent: onSession.mutation(async ({ ctx, input }) => {
    await edited(ctx, (store) => store.clearSentReviews(input.sessionId));
    return { ok: true } as const;
  }),
  send: onSession
    .input(
      z.object({
        ids: z.array(z.string()).max(100).optional(),
        target: z.discriminatedUnion("kind", [
          z.object({ kind: z.literal("main") }),
          z.object({ kind: z.literal("child"), childId: z.string() }),
        ]),
      }),
    )
    .mutation(({ ctx, input }) => sendReview(ctx, input)),
  applySuggestion: onComment
    .input(z.object({ baseHash: z.string().regex(/^[0-9a-f]{40}$/) }))
    .mutation(({ ctx, input }) => applySuggestion(ctx, input)),
});
