import { z } from "zod";
import { procedure, router } from "../procedures.js";
import * as clockify from "./clockify-procedures.js";
import * as destinations from "./time-destinations.js";
import { TIME_DESTINATIONS } from "./time-settings.js";

const text = z.string();
const amount = z.number().min(0);

export const timeRouter = router({
  destination: procedure.query(() => destinations.destination()),
  cardDestinations: procedure
    .input(z.object({ slug: text }))
    .query(({ ctx, input }) => destinations.cardDestinations(ctx, input)),
  setAutoLog: procedure
    .input(z.object({ slug: text.min(1).max(200), enabled: z.boolean() }))
    .mutation(({ ctx, input }) => destinations.setAutoLog(ctx, input)),
  setDestination: procedure
    .input(z.object({ destination: z.enum(TIME_DESTINATIONS) }))
    .mutation(({ input }) => destinations.setDestination(input)),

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
        description: text,
        billable: z.boolean().default(true),
        projectId: text.optional(),
      }),
    )
    .mutation(({ input }) => clockify.logTimeToClockify(input)),
});
