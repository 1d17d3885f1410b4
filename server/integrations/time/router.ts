/*
 * Lets clients read and change where time is logged, connect trackers, and log or dismiss the
 * hours of cards. Where a procedure takes input, its schema checks that first, so the handler
 * starts with values of the right shape. Settings and Clockify calls go on to functions in
 * neighbouring modules. openTime and giveUp instead use the timeAutoLog object in the context,
 * which also handles the cards that reach Done.
 */
import { z } from "zod";
import { TIME_DESTINATIONS } from "../../../common/time/trackers.js";
import { projectSlug } from "../../store/projects/project-slug.js";
import { procedure, router } from "../procedures.js";
import * as clockify from "./clockify-procedures.js";
import * as destinations from "./time-destinations.js";
import { trackerStatus } from "./tracker-status.js";

const text = z.string();
/**
 * Rejects negative numbers but sets no upper limit and allows fractions, so 0 hours with 90
 * minutes passes here, and so does 0 with 0.
 */
const amount = z.number().min(0);

/**
 * A loggedAt of null is accepted as well as a missing one: openTime returns null for a card
 * without logged time, and a client can send that back unchanged.
 */
export const timeRouter = router({
  destination: procedure.query(() => destinations.destination()),
  cardDestinations: procedure
    .input(z.object({ slug: projectSlug }))
    .query(({ ctx, input }) => destinations.cardDestinations(ctx, input)),
  openTime: procedure
    .input(z.object({ slug: projectSlug, cardId: text }))
    .query(({ ctx, input: { slug, cardId } }) => ctx.timeAutoLog.openTime(slug, cardId)),
  giveUp: procedure
    .input(z.object({ slug: projectSlug, cardId: text }))
    .mutation(({ ctx, input: { slug, cardId } }) => ctx.timeAutoLog.givenUp(slug, cardId)),
  setAutoLog: procedure
    .input(z.object({ slug: text.min(1).max(200).pipe(projectSlug), enabled: z.boolean() }))
    .mutation(({ input }) => destinations.setAutoLog(input)),
  setDestination: procedure
    .input(z.object({ destination: z.enum(TIME_DESTINATIONS) }))
    .mutation(({ input }) => destinations.setDestination(input)),

  trackerStatus: procedure
    .input(z.object({ tracker: z.enum(TIME_DESTINATIONS) }))
    .query(({ input }) => trackerStatus(input)),
  configureClockify: procedure
    .input(z.object({ apiKey: text, workspaceId: text.optional() }))
    .mutation(({ input }) => clockify.configureClockify(input)),
  disconnectClockify: procedure.mutation(() => clockify.disconnectClockify()),
  clockifyProjects: procedure.query(() => clockify.listClockifyProjects()),
  logToClockify: procedure
    .input(
      z.object({
        date: text,
        hours: amount,
        minutes: amount,
        startTime: text.optional(),
        startedAt: z.iso.datetime().optional(),
        description: text,
        billable: z.boolean().default(true),
        projectId: text.optional(),
        slug: projectSlug.optional(),
        cardId: text.optional(),
        loggedAt: text.nullable().optional(),
      }),
    )
    .mutation(({ ctx, input }) => clockify.logTimeToClockify(ctx, input)),
});
